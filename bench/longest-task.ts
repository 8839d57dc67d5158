/**
 * Runs in the page, and gives the longest task while something opens. Messages come as fast as the thread is free; the longest
 * wait between two is the longest task. Where `opened` isn't there in the end, no limit is met.
 */
export const longestTaskWhile = (open: string, opened: string, lengthMs: number): string => `new Promise((resolve) => {
  const { port1, port2 } = new MessageChannel()
  const start = performance.now()
  let [last, longest] = [start, 0]
  port1.onmessage = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    if (now - start < ${lengthMs}) port2.postMessage(0)
    else resolve(document.querySelector('${opened}') ? longest : Infinity)
  }
  port2.postMessage(0)
  setTimeout(() => { ${open} }, 50)
})`

/** Taps the button with these words. */
export const tapButton = (name: string): string =>
  `Array.from(document.querySelectorAll('button')).find((one) => one.textContent.trim() === '${name}').click()`
