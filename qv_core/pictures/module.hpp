#pragma once

#include "qv_core/pictures/picture.hpp"

/// How a process that draws pictures finds `draw`: it loads this library when it starts, and nobody else does.
namespace qv_core::pictures {

using DrawFunction = void(std::FILE* file, Shape shape, Drawn& drawn);

inline constexpr const char* DRAW_FUNCTION = "qv_draw_picture";

}  // namespace qv_core::pictures
