/** An MP4 file is made of boxes, and many boxes of further ones. */
export interface Box {
  type: string
  start: number
  end: number
}

export function* boxesIn(view: DataView, from = 0, to = view.byteLength): Generator<Box> {
  for (let start = from, end; start < to; start = end) {
    end = start + view.getUint32(start)
    const letters = [4, 5, 6, 7].map((offset) => view.getUint8(start + offset))
    yield { type: String.fromCharCode(...letters), start, end }
  }
}
