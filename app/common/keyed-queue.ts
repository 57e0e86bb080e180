/** Creates a queue for each key: work with the same key runs sequentially, work with different keys in parallel. */
export function createKeyedQueue<Key = string>() {
  const last = new Map<Key, Promise<unknown>>();
  return function inQueue<Value>(key: Key, work: () => Promise<Value>): Promise<Value> {
    const done = (last.get(key) ?? Promise.resolve()).then(work);
    const settled = done
      .catch(() => {})
      .then(() => {
        if (last.get(key) === settled) last.delete(key);
      });
    last.set(key, settled);
    return done;
  };
}
