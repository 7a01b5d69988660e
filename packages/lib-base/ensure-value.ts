/** Returns the map's value for the key, creating and storing it first if there is none. */
export function ensureValue<Key, Value>(map: Map<Key, Value>, key: Key, make: () => Value): Value {
  if (!map.has(key)) map.set(key, make())
  return map.get(key)!
}
