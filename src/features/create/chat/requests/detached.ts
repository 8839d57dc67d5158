/** Runs an action that must not disturb its caller: neither what it throws nor a late failure is heard of. */
export function runDetached(action: () => unknown): void {
  void (async () => action())().catch(() => undefined)
}

/** The fallback stands in for nothing, null and a failure. */
export function tryOrDefault<T>(read: () => T | null | undefined, fallback: T): T {
  try {
    return read() ?? fallback
  } catch {
    return fallback
  }
}
