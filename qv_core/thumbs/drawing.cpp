/*
 * Serves drawing orders that arrive on one pipe and answers on another. `draw_pictures` first
 * loads the drawing function from a shared library, then handles one order at a time: header,
 * content, drawing, result, picture bytes. All calls block, and the two ends stay in step only
 * because each header states exactly how many bytes follow. A closed input ends the loop, even in
 * the middle of an order.
 */
#include "qv_core/thumbs/drawing.hpp"

#include <dlfcn.h>

#include <cstddef>
#include <cstdio>
#include <filesystem>
#include <memory>
#include <span>
#include <stdexcept>
#include <string>
#include <system_error>

#include "qv_core/frozen.hpp"
#include "qv_core/pictures/picture.hpp"
#include "qv_sdk/platform/pipe.hpp"

namespace qv_core::thumbs {
namespace {

using qv_sdk::platform::Descriptor;

/// Fills all of `buffer`. Returns false if the core closes its end before that.
bool read(const Descriptor& from_core, std::span<char> buffer) {
  while (!buffer.empty()) {
    // A missing value and an empty one both give a count of 0, so a closed pipe ends the loop
    // instead of spinning it.
    const std::size_t count = qv_sdk::platform::read_some(from_core, buffer).value_or("").size();
    if (count == 0) {
      return false;
    }
    buffer = buffer.subspan(count);
  }
  return true;
}

void write(const Descriptor& to_core, std::string_view bytes) {
  while (!bytes.empty()) {
    bytes.remove_prefix(qv_sdk::platform::write_some(to_core, bytes));
  }
}

using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;

/// Opens only regular files: a named pipe would block the process, and a device might never end.
File open(const DrawingOrder& order, std::string& content) {
  std::FILE* file = nullptr;
  if (!order.is_file) {
    // This stream works directly on `content`, so the string must outlive the file.
    file = fmemopen(content.data(), content.size(), "rb");
  } else if (std::error_code unknown; std::filesystem::is_regular_file(content, unknown)) {
    file = std::fopen(content.c_str(), "rbe");
  }
  return {file, std::fclose};
}

DrawingResult draw(pictures::DrawFunction& draw_picture, const DrawingOrder& order, std::string& content,
                   pictures::DrawnPicture& drawn) {
  using enum DrawingResult::Outcome;
  const File file = open(order, content);
  if (!file) {
    return {UNREADABLE};
  }
  try {
    draw_picture(file.get(), order.shape, drawn);
  } catch (const std::exception&) {  // also if memory runs out, which is limited here
    // Dropping a half-filled result makes the outcome NO_PICTURE, unless the stream has an error.
    drawn = {};
  }
  if (std::ferror(file.get()) != 0) {
    return {UNREADABLE};  // what was drawn is at best a part of the picture
  }
  return drawn.webp.empty() ? DrawingResult{NO_PICTURE} : DrawingResult{DRAWN, drawn.size, drawn.webp.size()};
}

pictures::DrawFunction& load_module() {
  // RTLD_NOW resolves the library's functions here, so an incomplete one fails before `READY` is
  // sent. It is never closed, which keeps the returned reference valid.
  void* const module = dlopen((dist_dir() / PICTURES).c_str(), RTLD_NOW | RTLD_LOCAL);
  void* const function = module == nullptr ? nullptr : dlsym(module, pictures::DRAW_FUNCTION);
  if (function == nullptr) {
    throw std::runtime_error(dlerror());
  }
  return *reinterpret_cast<pictures::DrawFunction*>(function);
}

}  // namespace

int draw_pictures(const Descriptor& from_core, const Descriptor& to_core) {
  pictures::DrawFunction& draw_picture = load_module();
  write(to_core, READY);
  DrawingOrder order;
  while (read(from_core, {reinterpret_cast<char*>(&order), sizeof(order)})) {
    std::string content(order.size, '\0');
    if (!read(from_core, content)) {
      break;
    }
    pictures::DrawnPicture drawn;
    const DrawingResult result = draw(draw_picture, order, content, drawn);
    write(to_core, bytes_of(result));
    // For outcomes other than DRAWN the size stays 0, so nothing follows the result.
    write(to_core, std::string_view(drawn.webp).substr(0, result.size));
  }
  return 0;
}

}  // namespace qv_core::thumbs
