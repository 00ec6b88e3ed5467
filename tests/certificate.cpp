/*
 * Makes a P-256 key and a certificate that this key signs itself, and writes both to one PEM file,
 * from which a test server can load the two. The certificate is valid for an IP address only.
 */
#include "tests/certificate.hpp"

#include <openssl/ec.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <memory>
#include <stdexcept>

namespace {

template <auto free>
struct Free {
  void operator()(auto* owned) const { free(owned); }
};

template <class T, auto free>
using Owned = std::unique_ptr<T, Free<free>>;

using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using Certificate = Owned<X509, X509_free>;

Certificate signed_by_itself(EVP_PKEY* key, const std::string& host) {
  // X.509 counts its versions from 0, so 2 means version 3, the first that allows extensions.
  constexpr int VERSION_3 = 2;
  constexpr long DAY = 86'400;
  Certificate certificate(X509_new());
  X509_set_version(certificate.get(), VERSION_3);
  ASN1_INTEGER_set(X509_get_serialNumber(certificate.get()), 1);
  // Starting a day early keeps the certificate valid if clocks differ a little.
  X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -DAY);
  X509_gmtime_adj(X509_getm_notAfter(certificate.get()), DAY);
  X509_set_pubkey(certificate.get(), key);

  X509_NAME* const name = X509_get_subject_name(certificate.get());
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>(host.c_str()), -1, -1, 0);
  // Issuer and subject are the same, as a self-signed certificate requires.
  X509_set_issuer_name(certificate.get(), name);

  const Owned<X509_EXTENSION, X509_EXTENSION_free> address(
      X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, ("IP:" + host).c_str()));
  X509_add_ext(certificate.get(), address.get(), -1);
  // Signing comes last, since the signature covers all fields set above.
  if (X509_sign(certificate.get(), key, EVP_sha256()) == 0) {
    throw std::runtime_error("no certificate could be made for " + host);
  }
  return certificate;
}

}  // namespace

std::string write_certificate(const std::filesystem::path& file, const std::string& host) {
  const Key key(EVP_EC_gen("P-256"));
  const Certificate certificate = signed_by_itself(key.get(), host);
  const Owned<BIO, BIO_free> written(BIO_new_file(file.c_str(), "w"));
  if (!written || PEM_write_bio_X509(written.get(), certificate.get()) != 1 ||
      PEM_write_bio_PrivateKey(written.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr) != 1) {
    throw std::runtime_error("cannot write " + file.string());
  }
  return file;
}
