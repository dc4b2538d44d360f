/*
 * Checks the JSON text in which a form's place, size, state and children are stored: its exact
 * form, its tolerance of bad input and the search for children by name.
 */
#include "ui/form_storage.h"

#include <gtest/gtest.h>

using namespace station;

TEST(FormStorage, KeepsTheFormatOfStoredTexts) {
  TZRFormStorage storage;
  storage.StorageName = "TMainForm";
  storage.Left = 10;
  storage.Top = 20;
  storage.Width = 800;
  storage.Height = 600;
  // A child is kept as a text within the text, so its quotes are escaped instead of nesting an
  // object.
  storage.ChildStorageArray = {R"({"storageName":"TGrid"})"};
  const std::string text =
      R"({"storageName":"TMainForm","left":10,"top":20,"width":800,"height":600,)"
      R"("windowState":"wsNormal","childStorageArray":["{\"storageName\":\"TGrid\"}"]})";
  EXPECT_EQ(storage.WriteToJSON(), text);

  TZRFormStorage read;
  read.ReadFromJSON(text);
  EXPECT_EQ(read.WriteToJSON(), text);
}

TEST(FormStorage, KeepsWhatATextLacksOrHasWrong) {
  TZRFormStorage storage;
  storage.Left = 5;
  storage.Width = 7;
  const std::string before = storage.WriteToJSON();
  // Covers no text, a wrong root, a cut-off text, wrong types, a number beyond int and an unknown
  // state.
  for (const char* text : {"", "[1]", R"({"left":)", R"({"left":"1","width":1e300,"top":null})",
                           R"({"windowState":"wsBroken","childStorageArray":{}})"}) {
    storage.ReadFromJSON(text);
    EXPECT_EQ(storage.WriteToJSON(), before) << text;
  }
}

TEST(FormStorage, FindsChildrenOfOneNameInTheirOrder) {
  TZRFormStorage storage;
  storage.ChildStorageArray = {R"({"storageName":"B"})", R"({"storageName":"A","n":1})",
                               R"({"storageName": "A","n":2})", R"({"storageName":"A","n":3})"};
  EXPECT_EQ(storage.FindChildStorage("A"), storage.ChildStorageArray[1]);
  // The index counts matches from 0. The entry with a space after its colon isn't one, so index 1
  // gives n = 3 and index 2 nothing.
  EXPECT_EQ(storage.FindChildStorage("A", 1), storage.ChildStorageArray[3]);
  EXPECT_EQ(storage.FindChildStorage("A", 2), "");
}
