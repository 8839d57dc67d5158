/** Runs one action after another, in the order of the calls. A failure is its caller's and stops nobody else. */
export function createSerialQueue(): <T>(action: () => Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  return (action) => {
    const result = last.then(action)
    last = result.catch(() => undefined)
    return result
  }
}
