/*
 * Checks the Python class that `record` makes from a C++ struct and a list of its fields. The
 * embedded module registers Note, and the test evaluates Python expressions in that module's
 * namespace: some must be true, others must raise a given error. The interpreter has to be running
 * before the module is imported.
 */
#include "qv_sdk/python/record.hpp"

#include <gtest/gtest.h>

#include <optional>
#include <stdexcept>

#include "tests/qv_sdk/python/interpreter.hpp"

namespace {

using namespace qv_sdk::python;

// The defaults that Python shows come from here: an empty optional is None and rank is 3.
struct Note {
  std::string key;
  std::optional<std::string> text;
  int rank = 3;

  // Runs on a newly built Note, as Note('') shows. pybind11 turns std::invalid_argument into
  // ValueError, so the message reaches Python unchanged.
  void check() const {
    if (key.empty()) {
      throw std::invalid_argument("a note needs a key");
    }
  }
};

// The order of this list is the order of positional arguments, `repr` and __match_args__. A field
// without OPTIONAL must be given by the caller.
PYBIND11_EMBEDDED_MODULE(notes, module) {
  record<Note>(module, "Note", "A line to remember.",
               {{"key", &Note::key, "names the note"},
                {"text", &Note::text, "what it says", OPTIONAL},
                {"rank", &Note::rank, "its place", OPTIONAL}});
}

TEST(PythonRecord, MethodsAndErrors) {
  start_interpreter();
  // As the globals of each expression, the module's own names let it say Note without an import.
  const py::dict names = py::module_::import("notes").attr("__dict__");

  constexpr const char* HOLDS[] = {
      "repr(Note('a')) == \"Note(key='a', text=None, rank=3)\"",
      "repr(Note(rank=1, text='x', key='a')) == \"Note(key='a', text='x', rank=1)\"",
      "Note('a', 'x').text == 'x'",
      "Note('a', 'x') == Note('a', text='x')",
      "hash(Note('a', 'x')) == hash(Note('a', text='x'))",
      "Note('a') != Note('b')",
      "Note('a') != 'a'",
      "Note.__text_signature__ == \"(key, text=None, rank=3)\"",
      "Note.__doc__ == 'A line to remember.\\n\\nkey: names the note\\ntext: what it says\\nrank: its place'",
      "Note.text.__doc__ == 'what it says'",
      "Note.__module__ == 'notes'",
      "Note.__match_args__ == ('key', 'text', 'rank')",
  };
  for (const char* expression : HOLDS) {
    EXPECT_TRUE(py::eval(expression, names).cast<bool>()) << expression;
  }

  constexpr const char* REFUSED[][2] = {
      {"Note()", "TypeError: Note() missing required argument 'key'"},
      {"Note('a', 'x', 1, 2)", "TypeError: Note() takes 3 arguments but 4 were given"},
      {"Note('a', key='b')", "TypeError: Note() got multiple values for argument 'key'"},
      {"Note('a', colour=1)", "TypeError: Note() got an unexpected keyword argument 'colour'"},
      {"Note('a', rank='first')", "TypeError: Note() doesn't take 'first' for 'rank'"},
      {"Note('')", "ValueError: a note needs a key"},
      {"setattr(Note('a'), 'key', 'b')", "AttributeError: property 'key' of 'Note' object has no setter"},
      {"setattr(Note('a'), 'colour', 1)", "AttributeError: 'notes.Note' object has no attribute 'colour'"},
  };
  for (const auto& [expression, message] : REFUSED) {
    try {
      py::eval(expression, names);
      // Reached only if the expression raised nothing.
      ADD_FAILURE() << expression;
    } catch (const py::error_already_set& error) {
      // pybind11 may add the place of the error after the message, so only as many characters as
      // were expected are compared.
      EXPECT_EQ(std::string(error.what()).substr(0, std::string_view(message).size()), message);
    }
  }
}

}  // namespace
