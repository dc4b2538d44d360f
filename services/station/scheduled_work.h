#pragma once

#include <functional>
#include <string>

namespace station {

// Does the work of a maintenance task if the schedule that administrators keep says so: at the
// task's time of day, hourly, never … How it went is noted there.
void RunScheduled(const std::string& task_name, const std::function<void()>& work);

}  // namespace station
