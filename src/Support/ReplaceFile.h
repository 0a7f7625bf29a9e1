#pragma once

#include <string>

/// Writes a file. If there is one by that name, it stays as it is until the new one is whole, also when the disk is
/// full or the process ends. Links lead to the file that is written; devices and pipes stay what they are.
bool ReplaceFile(const std::string& path, const std::string& content);
