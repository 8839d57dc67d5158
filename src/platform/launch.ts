import { shellModule, type WebAddress } from './shell'

export type { WebAddress }

// Read before anything can change it: the address follows the open page from the first navigation on.
const ADDRESS_AT_LOAD: WebAddress = addressOf(window.location)

function addressOf({ origin, pathname, search, hash }: WebAddress): WebAddress {
  return { origin, pathname, search, hash }
}

/** The page's address as it stood at load. A phone has none. */
export function readWebLocation(): WebAddress | undefined {
  return __PHONE__ ? shellModule('links')?.address?.() : ADDRESS_AT_LOAD
}

/** The latest link that the phone has handed over, "" when there was none. It keeps its value between reads. */
export function readLaunchArgument(): string {
  return shellModule('links')?.latest() ?? ''
}

/** Calls the listener when the phone hands over another link. Nothing where no links are handed over. */
export function onNewLink(listener: () => void): (() => void) | undefined {
  return shellModule('links')?.onNewLink(listener)
}
