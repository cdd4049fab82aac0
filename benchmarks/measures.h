// What is measured, and how two ways of doing the same are compared.
#pragma once

#include <functional>
#include <string>

/// Runs both alternately, `rounds` times each, and prints their medians and the ratio.
void compare(const std::string& what, const std::string& beside, int rounds,
             const std::function<void()>& ours, const std::function<void()>& theirs);

void measure_archives();
void measure_records();
void measure_downloads();
