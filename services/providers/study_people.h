#pragma once

#include <string>

namespace station {

// The people of a study S, for the SQL of lists. `person` is what a query calls one of them, a row
// of STUDYPLAYERLIST.

// ", P0.LASTNAME AS READPHYFNAME, …" for the prefix READPHY.
std::string NameColumns(const std::string& person, const std::string& prefix);

// Joins the people with that part in the study: the number of a type, or a parameter.
std::string JoinPerson(const std::string& person, const std::string& type);
// Joins the user of that person, as "U" and the same name.
std::string JoinUser(const std::string& person);

}  // namespace station
