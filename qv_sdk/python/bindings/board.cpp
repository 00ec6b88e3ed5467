/*
 * Binds the Board, on which Python code shows its progress, and the Row that it is made of. Calls
 * that work on C++ values alone run without the interpreter's lock, while `update` and `snapshot`
 * also handle Python objects, so they hold the lock for that part and release it around the call
 * to the Board.
 */
#include "qv_sdk/board.hpp"

#include "qv_sdk/python/bindings/bindings.hpp"
#include "qv_sdk/python/json.hpp"
#include "qv_sdk/python/record.hpp"

namespace qv_sdk::python {
namespace {

using namespace py::literals;

// Converts all the changes before it touches the board, so a value that has no JSON form leaves
// the row as it was.
void update(Board& board, const Text& row_id, const py::kwargs& changes) {
  text::JsonObject values;
  try {
    values = changes.cast<text::JsonObject>();
  } catch (const py::builtin_exception& error) {
    // The conversion knows nothing of rows, so its error is raised anew with the row's id, and
    // callers have only BoardError to catch for it.
    throw BoardError("row " + text::repr(row_id) + " can't be sent: " + error.what());
  }
  const WithoutGil released;
  board.update(row_id, values);
}

Dicts snapshot(const Board& board) {
  // Outlives the block below, as the rows are fetched without the interpreter's lock but can
  // become dicts only with it.
  text::JsonArray rows;
  {
    const WithoutGil released;
    rows = board.snapshot();
  }
  return list_of(rows);
}

}  // namespace

void fill_board(py::module_& module) {
  error_type<BoardError>(module, "BoardError", "A Row can't be built as described, or isn't on the board.");
  module.attr("UNITS") = frozenset_of(UNITS);

  record<Row, BoardError>(
      module, "Row", "One line of the Board.",
      {{"id", &Row::id, "keeps it in its place while it changes"},
       {"label", &Row::label, "the i18n key of its text"},
       {"value", "float", &Row::value, "the number that it shows"},
       {"unit", &Row::unit, "'count', 'bytes', 'seconds' or 'percent'", OPTIONAL},
       {"max", "float | None", &Row::max, "the total that the value runs towards", OPTIONAL},
       {"params", "dict[str, Any] | None", &Row::params, "a dict of the label's parameters", OPTIONAL}})
      .def("to_row", &Row::to_row,
           "Returns the dict that is sent to the core. Numbers that aren't finite are None in it.");

  // pybind11 converts the arguments before this guard starts and the result after it ends. It
  // suits only functions that touch no Python objects themselves, which is why `update` and
  // `snapshot` go without it.
  const py::call_guard<WithoutGil> without_gil;
  py::class_<Board>(module, "Board",
                    "Shows a person how your own work goes: `ctx.board.set(Row('pages', 'my.pages', 3, max=10))`.\n"
                    "Just keep it up to date, from any thread; it is sent by itself. The core counts the downloads.")
      .def(py::init<>())
      .def("set", &Board::set, "row"_a, without_gil, "Puts a Row at the end, or in the place of the one with its id.")
      .def("update", update, "row_id"_a,
           "Changes a row's `label`, `value`, `unit`, `max` or `params`, by name; None clears the last two.")
      .def(
          "remove", [](Board& self, const Text& row_id) { self.remove(row_id); }, "row_id"_a, without_gil,
          "Takes a row away, if it is there.")
      .def("clear", &Board::clear, without_gil, "Takes all rows away.")
      .def("snapshot", snapshot, "All rows as they would travel now.")
      .def("__len__", &Board::size, without_gil);
}

}  // namespace qv_sdk::python
