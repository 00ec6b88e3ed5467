#pragma once

#include <cstdio>
#include <vector>

#include "qv_core/pictures/canvas.hpp"

/// A decoder for each kind of file. It adds the rows to the canvas, and throws NoPicture if it can't go on: the rows
/// that are there by then still count.
namespace qv_core::pictures {

void read_avif(std::FILE* file, Canvas& canvas);
void read_bmp(std::FILE* file, Canvas& canvas);
void read_gif(std::FILE* file, Canvas& canvas);
void read_ico(std::FILE* file, Canvas& canvas);
void read_jpeg(std::FILE* file, Canvas& canvas);
void read_png(std::FILE* file, Canvas& canvas);
void read_tiff(std::FILE* file, Canvas& canvas);
void read_webp(std::FILE* file, Canvas& canvas);

/// Returns the whole file, for decoders that need random access.
std::vector<std::uint8_t> contents_of(std::FILE* file);

/// Throws NoPicture if `worked` is false. Decoders check their libraries' results with it.
void require(bool worked);

}  // namespace qv_core::pictures
