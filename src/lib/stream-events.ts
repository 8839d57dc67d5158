/** One event of a `text/event-stream`. Keep-alives carry neither. */
export interface StreamEvent {
  name?: string
  data?: string
}

/** Reads the events of a stream, wherever its pieces are cut. */
export function createStreamEventReader() {
  let rest = ''

  return {
    /** The events that this piece completes. */
    read(text: string): StreamEvent[] {
      const blocks = (rest + text).split(/\r?\n\r?\n/)
      rest = blocks.pop() ?? ''
      return blocks.map(readEvent)
    },
    /** What has come of the next event. */
    pending: (): string => rest,
    /** The stream has ended: what is left counts as its last event. */
    flush(): StreamEvent {
      const last = rest
      rest = ''
      return readEvent(last)
    },
  }
}

function readEvent(block: string): StreamEvent {
  const lines = block.split(/\r?\n/)
  const valuesOf = (field: string): string[] =>
    lines.filter((line) => line.startsWith(field)).map((line) => line.slice(field.length).trimStart())
  const data = valuesOf('data:')
  return { name: valuesOf('event:').at(-1)?.trimEnd(), data: data.length > 0 ? data.join('\n') : undefined }
}
