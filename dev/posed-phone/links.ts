import { createListeners } from '@/lib/listeners'
import { routeFromLocation } from '@/lib/routes/deep-link'
import type { LinkModule, WebAddress } from '@/platform/shell'
import { withoutPose } from './pose'

const HOME = 'pages/consume/home'

export interface PosedLinks {
  module: LinkModule
  /** Another app hands over a link. */
  open(link: string): void
}

/** In a browser the link that opened the app is the address as it stood at load. */
export function poseLinks({ origin, pathname, search, hash }: Location, historyState: unknown): PosedLinks {
  const address: WebAddress = { origin, pathname, search: withoutPose(search), hash }
  const listeners = createListeners()
  // The app numbers its history entries, so an entry that has a state already is opened again, not by a link.
  let latest = historyState === null ? linkOf(address) : ''
  return {
    module: {
      address: () => address,
      latest: () => latest,
      onNewLink: listeners.add,
    },
    open(link) {
      latest = link
      listeners.tell()
    },
  }
}

function linkOf(address: WebAddress): string {
  const route = routeFromLocation(address)?.slice(1) ?? ''
  return route.split('?')[0] === HOME ? '' : route
}
