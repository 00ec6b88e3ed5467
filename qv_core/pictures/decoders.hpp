#pragma once

#include <cstdio>
#include <vector>

#include "qv_core/pictures/canvas.hpp"

/// One for each kind of file. They put what they decode on the canvas, and throw NoPicture where they can't go on:
/// what is there by then still counts.
namespace qv_core::pictures {

void read_avif(std::FILE* file, Canvas& canvas);
void read_bmp(std::FILE* file, Canvas& canvas);
void read_gif(std::FILE* file, Canvas& canvas);
void read_ico(std::FILE* file, Canvas& canvas);
void read_jpeg(std::FILE* file, Canvas& canvas);
void read_png(std::FILE* file, Canvas& canvas);
void read_tiff(std::FILE* file, Canvas& canvas);
void read_webp(std::FILE* file, Canvas& canvas);

/// All of the file, for those that need to look here and there in it.
std::vector<std::uint8_t> contents_of(std::FILE* file);

/// What a decoder does when its library has failed.
void require(bool worked);

}  // namespace qv_core::pictures
