const X_OF_TOUCH = ['clientX', 'pageX'] as const
const Y_OF_TOUCH = ['clientY', 'pageY'] as const

/**
 * A browser tells where fingers and elements are on its window. While the screen is turned to the right, the app hears where
 * they are on that screen, as on a phone. `isTurned` is asked each time.
 */
export function turnCoordinates(isTurned: () => boolean): void {
  for (const sort of [MouseEvent, Touch]) {
    X_OF_TOUCH.forEach((x, place) => {
      const y = Y_OF_TOUCH[place] ?? 'clientY'
      const [readX, readY] = [readerOf(sort.prototype, x), readerOf(sort.prototype, y)]
      define(sort.prototype, x, (touch) => (isTurned() ? readY(touch) : readX(touch)))
      define(sort.prototype, y, (touch) => (isTurned() ? innerWidth - readX(touch) : readY(touch)))
    })
  }
  const measure = Element.prototype.getBoundingClientRect
  Element.prototype.getBoundingClientRect = function measureTurned(this: Element): DOMRect {
    const box = measure.call(this)
    return isTurned() ? new DOMRect(box.top, innerWidth - box.right, box.height, box.width) : box
  }
}

function readerOf(prototype: object, name: string): (owner: object) => number {
  const read = Object.getOwnPropertyDescriptor(prototype, name)?.get
  return (owner) => Number(read?.call(owner))
}

function define(prototype: object, name: string, read: (owner: object) => number): void {
  Object.defineProperty(prototype, name, {
    configurable: true,
    get(this: object) {
      return read(this)
    },
  })
}
