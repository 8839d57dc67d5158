const MAX_EVENTS = 200

export interface NextVideoEvent {
  readonly stage: string
  readonly resource: number | null
  readonly mediaId: string | null
  readonly [field: string]: unknown
}

declare global {
  // What the preparation of neighbours did, for a look into a running page.
  var __lumoNextVideoEvents: Array<NextVideoEvent & { atUnixMs: number }> | undefined
}

export type RecordNextVideoEvent = (event: NextVideoEvent) => void

export const recordNextVideoEvent: RecordNextVideoEvent = ({ stage, ...fields }) => {
  const events = (globalThis.__lumoNextVideoEvents ??= [])
  events.push({ stage, atUnixMs: Date.now(), ...fields })
  events.splice(0, events.length - MAX_EVENTS)
}
