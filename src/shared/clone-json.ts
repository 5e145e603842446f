/** A deep copy of plain data. Unlike `structuredClone` it reads through reactive wrappers. */
export function cloneJson<Value>(value: Value): Value {
  return JSON.parse(JSON.stringify(value));
}
