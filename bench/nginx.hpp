#pragma once

#include <fmt/core.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <csignal>
#include <optional>

#include "bench/measuring.hpp"
#include "tests/certificate.hpp"
#include "tests/end_to_end/running_core.hpp"

inline std::uint16_t free_port() {
  boost::asio::io_context loop;
  return boost::asio::ip::tcp::acceptor(loop, {boost::asio::ip::address_v4::loopback(), 0}).local_endpoint().port();
}

/// Runs Debian's nginx, which serves files of any size, each under any number of addresses. Those below "/broken/" get
/// the status 500.
class Nginx {
 public:
  Nginx() {
    const std::filesystem::path configuration =
        folder_.write("nginx.conf", fmt::format(R"(
daemon off;
worker_processes 2;
pid {0}/pid;
events {{}}
http {{
  access_log off;
  sendfile on;
  tcp_nopush on;
  client_body_temp_path {0}/body;
  proxy_temp_path {0}/proxy;
  fastcgi_temp_path {0}/fastcgi;
  uwsgi_temp_path {0}/uwsgi;
  scgi_temp_path {0}/scgi;
  server {{
    listen 127.0.0.1:{1};
    listen 127.0.0.1:{2} ssl;
    ssl_certificate {3};
    ssl_certificate_key {3};
    root {0};
    location ~ ^/([0-9]+)/ {{ try_files /$1 =404; }}
    location /broken/ {{ return 500; }}
  }}
}})",
                                                folder_.path().string(), port_, tls_port_, certificate_));
    std::filesystem::permissions(folder_.path(),
                                 std::filesystem::perms(0755));  // its workers run as another user than root
    process_.emplace(std::vector<std::string>{"/usr/sbin/nginx", "-e", "stderr", "-c", configuration});
    wait_until([&] {
      if (process_->has_ended()) {
        throw std::runtime_error("nginx has not started:\n" + process_->err());
      }
      return std::filesystem::exists(folder_.path() / "pid");
    });
  }
  ~Nginx() {
    kill(process_->id(), SIGTERM);  // killed outright, it would leave its workers behind
    process_->wait();
  }
  Nginx(const Nginx&) = delete;
  Nginx& operator=(const Nginx&) = delete;

  const std::string& certificate() const { return certificate_; }

  /// Returns the address of files of this size. Append "/" and anything to request one.
  std::string files_of(std::int64_t size, bool with_tls) const {
    const std::filesystem::path file = folder_.write(std::to_string(size), "");
    std::filesystem::resize_file(file, static_cast<std::uintmax_t>(size));  // a hole, which takes no memory
    return fmt::format("{}://127.0.0.1:{}/{}", with_tls ? "https" : "http", with_tls ? tls_port_ : port_, size);
  }

 private:
  const TemporaryFolder folder_{MEMORY};
  const std::uint16_t port_ = free_port();
  const std::uint16_t tls_port_ = free_port();
  const std::string certificate_ = write_certificate(folder_.path() / "certificate.pem");
  std::optional<Process> process_;
};
