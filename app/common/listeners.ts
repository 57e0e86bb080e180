/** Who hears that something changed. `subscribe` gives the function that ends it. */
export function createListeners<News extends unknown[] = []>() {
  const listeners = new Set<(...news: News) => void>();
  return {
    subscribe(listener: (...news: News) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    tell(...news: News) {
      for (const listener of listeners) listener(...news);
    },
  };
}
