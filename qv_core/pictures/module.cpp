/*
 * Exports `draw` under a plain C name, with the result passed by reference.
 */
#include "qv_core/pictures/picture.hpp"

using namespace qv_core::pictures;

extern "C" [[gnu::visibility("default")]] DrawFunction qv_draw_picture;

void qv_draw_picture(std::FILE* file, Shape shape, DrawnPicture& drawn) { drawn = draw(file, shape); }
