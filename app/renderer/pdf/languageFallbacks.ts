/**
 * Operations of the language that the PDF renderer takes for granted, for browsers that don't know them yet.
 * Whatever draws PDFs imports this module before the renderer: on the page and in the worker.
 */
addWhereMissing(Promise, {
  try: <T>(task: (...args: unknown[]) => T | PromiseLike<T>, ...args: unknown[]) =>
    new Promise<T>((resolve) => resolve(task(...args))),
});

addWhereMissing(Uint8Array.prototype, {
  toHex(this: Uint8Array) {
    return Array.from(this, (byte) => byte.toString(16).padStart(2, '0')).join('');
  },
  toBase64(this: Uint8Array) {
    return btoa(Array.from(this, (byte) => String.fromCharCode(byte)).join(''));
  },
});

for (const { prototype } of [Map, WeakMap]) {
  addWhereMissing(prototype, {
    getOrInsert<K, V>(this: Map<K, V>, key: K, value: V) {
      if (!this.has(key)) this.set(key, value);
      return this.get(key);
    },
    getOrInsertComputed<K, V>(this: Map<K, V>, key: K, compute: (key: K) => V) {
      if (!this.has(key)) this.set(key, compute(key));
      return this.get(key);
    },
  });
}

addWhereMissing(Math, {
  sumPrecise: (numbers: Iterable<number>) => Array.from(numbers).reduce((sum, number) => sum + number, 0),
});

function addWhereMissing(target: object, operations: Readonly<Record<string, unknown>>): void {
  for (const [name, value] of Object.entries(operations)) {
    if (!(name in target)) Object.defineProperty(target, name, { value, writable: true, configurable: true });
  }
}
