/*
 * Adds missing functions to built-in objects as soon as it is loaded. Each addition is checked for
 * first, so a browser's own version stays in place. Plain functions go through one helper, while
 * abort reasons and `inert` need more than a function and have their own steps.
 */
import structuredClone from '@ungap/structured-clone'

/**
 * What the app uses and older browsers lack, down to Chrome 88 and Safari 15. `index.html` asks for this script in them alone, so
 * others pay nothing for it. Workers do without.
 */

function add(owner: object, functions: Record<string, (...given: never[]) => unknown>): void {
  for (const [name, value] of Object.entries(functions)) {
    // `in` also finds inherited members. What is defined this way isn't enumerable, so a
    // `for...in` over an array doesn't meet `at`.
    if (!(name in owner)) Object.defineProperty(owner, name, { value, writable: true, configurable: true })
  }
}

function at(this: ArrayLike<unknown>, index: number): unknown {
  // NaN becomes 0. In a list of three, -1 gives place 2, and -4 gives -1, where nothing is found.
  const place = Math.trunc(index) || 0
  return this[place < 0 ? this.length + place : place]
}

/**
 * Goes clockwise from behind the top left corner. It takes one radius for the four corners, no
 * list.
 */
function roundRect(this: CanvasPath, x: number, y: number, width: number, height: number, radius: number): void {
  const [right, bottom] = [x + width, y + height]
  this.moveTo(x + radius, y)
  this.arcTo(right, y, right, bottom, radius)
  this.arcTo(right, bottom, x, bottom, radius)
  this.arcTo(x, bottom, x, y, radius)
  this.arcTo(x, y, right, y, radius)
  this.closePath()
}

function keepReasons(): void {
  const { abort } = AbortController.prototype
  AbortController.prototype.abort = function (reason: unknown = new DOMException('Aborted', 'AbortError')) {
    // Set before the real `abort`, whose event runs listeners at once: they may read the reason. A
    // second call keeps the first one.
    if (!this.signal.aborted) Object.assign(this.signal, { reason })
    abort.call(this)
  }
}

/** Keeps fingers out. Keys still get in: few old phones have any. */
function makeInert(): void {
  Object.defineProperty(HTMLElement.prototype, 'inert', {
    get(this: HTMLElement) {
      return this.hasAttribute('inert')
    },
    set(this: HTMLElement, isInert: boolean) {
      this.toggleAttribute('inert', isInert)
    },
  })
  const style = document.createElement('style')
  // `!important` also beats a descendant that sets `pointer-events` for itself.
  style.textContent = '[inert], [inert] * { pointer-events: none !important }'
  document.head.append(style)
}

// The last one is the unnamed parent that the typed arrays share.
for (const List of [Array, String, Object.getPrototypeOf(Int8Array)]) add(List.prototype, { at })
add(Object, { hasOwn: (owner: object, name: string) => Object.prototype.hasOwnProperty.call(owner, name) })
add(window, { structuredClone })
add(CanvasRenderingContext2D.prototype, { roundRect })
if (!('reason' in AbortSignal.prototype)) keepReasons()
add(AbortSignal.prototype, {
  throwIfAborted(this: AbortSignal) {
    if (this.aborted) throw this.reason as Error
  },
})
if (!('inert' in HTMLElement.prototype)) makeInert()
