#pragma once

#include <string>

namespace station {

// The people of a study S, for the SQL of lists. `person` is what a query calls one of them, a row
// of STUDYPLAYERLIST.

// What the columns of a study's people begin with, by the number of their type.
inline constexpr const char* kStudyPeople[] = {"READPHY", "REFPHY", "PERPHY", "PERTECH", "TRANS"};

// ", … AS NAME" for a column of the person's name. Users have the name that they bear today.
std::string NameColumn(const std::string& person, const std::string& column,
                       const std::string& name);
// All parts of the name: READPHYFNAME and so on for the prefix READPHY.
std::string NameColumns(const std::string& person, const std::string& prefix);

// Joins the people with that part in the study: the number of a type, or a parameter.
std::string JoinPerson(const std::string& person, const std::string& type);
// Joins the user of that person, as "U" and the same name. The columns above need it.
std::string JoinUser(const std::string& person);

}  // namespace station
