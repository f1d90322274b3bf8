// Steps of the exported functions together with the log lines around them. The lines are data; each may be left out.
#pragma once

#include <cstdint>

#include "base/api_log.h"
#include "sdk_model/open_package.h"

struct StepLines {
  const char* before = nullptr;  // plain text
  const char* timer = nullptr;   // the step's name in a line of level 0 that tells its time
  const char* after = nullptr;   // with one %d, for the step's code
  int before_level = 1, after_level = 1;
  int before_line = 0, after_line = 0;  // 0: that of the call
};

// For lines that show an address as a number.
inline int LowBits(const void* address) { return static_cast<int>(reinterpret_cast<intptr_t>(address)); }

// Runs a step between its lines and returns its code.
template <class Step>
int Logged(const base::ApiLog& log, const StepLines& lines, Step step, int line = __builtin_LINE()) {
  if (lines.before) log({lines.before_level, lines.before_line ? lines.before_line : line}, "%s", lines.before);
  const int code = lines.timer ? base::Timed(log, lines.timer, step) : step();
  if (lines.after) log({lines.after_level, lines.after_line ? lines.after_line : line}, lines.after, code);
  return code;
}

struct PackageLines {
  StepLines load{}, engine{}, create{};
  const char* unload = nullptr;           // plain text
  const char* unloader = "releaseModel";  // the function that this line names
  int unload_line = __LINE__;             // and the number that it shows
};

// A package that is open while a component is made of it.
class LoggedPackage {
 public:
  LoggedPackage(const base::ApiLog& log, const PackageLines& lines) : log_(log), lines_(lines) {}
  ~LoggedPackage() {
    if (get() && lines_.unload) log_.In(lines_.unloader)({1, lines_.unload_line}, "%s", lines_.unload);
  }

  int Open(const char* path) {
    return Logged(log_, lines_.load, [&] { return package_.Open(path); });
  }
  int Open(const char* path, uint32_t engine) {
    const int code = Open(path);
    return code ? code : SetEngine(engine);
  }
  // A built-in package runs on the compiled-graph runtime.
  int Open(const protector::BuiltinPackage& source) {
    const int code = Logged(log_, lines_.load, [&] { return package_.Load(source); });
    return code ? code : SetEngine(KV_COMPILED_GRAPH);
  }
  int SetEngine(uint32_t engine) {
    return Logged(log_, lines_.engine, [&] { return package_.SetEngine(engine); });
  }
  template <class Component>
  int Create(int (*create)(protector::ModelLoader*, Component**), Component** component) {
    return Logged(log_, lines_.create, [&] { return create(get(), component); });
  }

  protector::ModelLoader* get() const { return package_.get(); }

 private:
  const base::ApiLog log_;
  const PackageLines lines_;
  Package package_;
};

// Opens a built-in package or the one at a path, makes a component of it and closes it.
template <class Source, class Component>
int MakeComponent(const base::ApiLog& log, const PackageLines& lines, const Source& source,
                  int (*create)(protector::ModelLoader*, Component**), Component** component) {
  LoggedPackage package(log, lines);
  if (const int code = package.Open(source)) return code;
  return package.Create(create, component);
}

// Destroys a component after its line, if it was made.
template <class Component>
void DestroyComponent(const base::ApiLog& log, const char* text, void (*destroy)(Component*), Component* component) {
  if (!component) return;
  log(1, "%s", text);
  destroy(component);
}
