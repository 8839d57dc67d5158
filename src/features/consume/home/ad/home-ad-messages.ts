import * as v from 'valibot'
import { APP_CONFIGURATION } from '@/lib/routes/app-configuration'

/** What the feed and the page in the ad's window tell each other. Each message names the window that it is about. */
export const COMMAND_EVENT = 'lumo-home-ad-command'
export const CARRIER_EVENT = 'lumo-home-ad-event'
/** The window that the phone makes with the home page. Its page is never used; other windows are made like it. */
export const TEMPLATE_WINDOW_ID = APP_CONFIGURATION.feedAdView.id

const session = v.number()
const poster = v.nullable(v.string())
const mountFields = {
  type: v.literal('mount'),
  session,
  left: v.number(),
  top: v.number(),
  width: v.number(),
  height: v.number(),
  /** A work follows the ad. */
  hasNext: v.boolean(),
  /** The pictures of the works around the ad. */
  neighbors: v.object({ previous: poster, next: poster }),
}

const commandSchema = v.variant('type', [
  v.object({ windowId: v.string(), ...mountFields }),
  v.object({ windowId: v.string(), type: v.literal('activate'), session }),
  v.object({ windowId: v.string(), type: v.literal('release'), session }),
  v.object({ windowId: v.string(), type: v.literal('ping') }),
])
export type AddressedCommand = v.InferOutput<typeof commandSchema>
export type MountCommand = Omit<Extract<AddressedCommand, { type: 'mount' }>, 'windowId'>
export type HomeAdCommand = MountCommand | { type: 'activate' | 'release'; session: number }

const eventSchema = v.object({
  type: v.picklist(['ready', 'mounted', 'swipe-change', 'swipe-finished', 'exit', 'loaded', 'error']),
  windowId: v.string(),
  session: v.optional(v.number()),
  direction: v.optional(v.number()),
  code: v.optional(v.string()),
})
export type AddressedEvent = v.InferOutput<typeof eventSchema>
export type CarrierEvent = Omit<AddressedEvent, 'windowId'>

export function decodeCommand(message: unknown): AddressedCommand | null {
  const command = v.safeParse(commandSchema, message)
  return command.success ? command.output : null
}

export function decodeCarrierEvent(message: unknown): AddressedEvent | null {
  const event = v.safeParse(eventSchema, message)
  return event.success ? event.output : null
}
