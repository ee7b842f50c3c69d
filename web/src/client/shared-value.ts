import { useSyncExternalStore } from 'react';

/**
 * A value of the interface that several components share and the daemon doesn't know, such as a preference or whether a
 * dialog is open.
 */
export interface SharedValue<T> {
  get: () => T;
  set: (value: T) => void;
  subscribe: (listener: () => void) => () => void;
}

export function sharedValue<T>(initial: T): SharedValue<T> {
  let current = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => current,
    set(value) {
      current = value;
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

export function useSharedValue<T>(value: SharedValue<T>): T {
  return useSyncExternalStore(value.subscribe, value.get);
}

/** Like a `SharedValue`, with one value for each key, such as the unsent text of each chat. */
export interface SharedMap<T> {
  get: (key: string) => T;
  set: (key: string, value: T) => void;
  subscribe: (listener: () => void) => () => void;
}

/** `empty` is the value of all keys that have no other one. Setting it frees the key's memory. */
export function sharedMap<T>(empty: T): SharedMap<T> {
  const values = new Map<string, T>();
  const changes = sharedValue(0);
  return {
    get: (key) => values.get(key) ?? empty,
    set(key, value) {
      if (value === empty) values.delete(key);
      else values.set(key, value);
      changes.set(changes.get() + 1);
    },
    subscribe: changes.subscribe,
  };
}

export function useSharedEntry<T>(map: SharedMap<T>, key: string): T {
  const read = () => map.get(key);
  return useSyncExternalStore(map.subscribe, read, read);
}
