/*
 * Turns the events of the me tab's screen into actions. Events that merely lead somewhere are
 * computed by `MINE_WAYS` and carried out by `followWay`; the others go to the works, to the promo
 * videos or to the callbacks handed in. The current works are read from `works.view` when an event
 * arrives, not when the listeners are made.
 */
import { navigateRequiringSession } from '@/features/account/session-guard'
import type { FilmOf } from '@/features/wallet/production/use-story-films'
import { showToast } from '@/platform/messages'
import { openPage, switchTab } from '@/platform/page-host'
import type { MineHomeEvents } from '../mine-home-events'
import { MINE_WAYS, premiereWay, productionWay, type MineWay } from './mine-ways'
import type { MineWorks } from './use-mine-works'
import type { useOwnPromos } from './use-own-promos'

type Listeners<Event extends keyof MineHomeEvents> = { [Each in Event]: (...details: MineHomeEvents[Each]) => void }
type Wayward = keyof typeof MINE_WAYS

function followWay(way: MineWay): void {
  // Null means that there is nothing to do, so a tap stays without any effect, not even a message.
  if (!way) return
  if ('say' in way) showToast({ text: way.say })
  else void (way.needsSession ? navigateRequiringSession(way.page) : openPage(way.page))
}

/**
 * Each handler works out its way when it is called, so it goes by the details of that very event.
 * `Object.fromEntries` forgets which event takes which details, hence the casts.
 */
const waysOut = Object.fromEntries(
  Object.entries(MINE_WAYS).map(([event, wayOf]) => [
    event,
    (...details: unknown[]) => followWay((wayOf as (...all: unknown[]) => MineWay)(...details)),
  ]),
) as Listeners<Wayward>

/** Does what somebody wants on the me tab. */
export function mineHomeListeners(
  works: MineWorks,
  promos: ReturnType<typeof useOwnPromos>,
  filmOf: FilmOf,
  scan: () => void,
  enterPremiere: (premiereId: string) => Promise<void>,
): Listeners<keyof MineHomeEvents> {
  return {
    ...waysOut,
    'open-earnings': () => void (works.view.value.profile.isCreator && waysOut['open-earnings']()),
    'open-scan': scan,
    'open-create': () => void switchTab('/pages/create/create-entry'),
    'select-works-tab': works.select,
    'promo-story': promos.openForStory,
    'production-story': (story) => followWay(productionWay(story, filmOf)),
    'open-promo': (video) => promos.open(video),
    'play-promo': promos.play,
    'share-promo': promos.share,
    'premiere-action'({ premiereId, action }) {
      // Entering has no fixed page in `premiereWay`, whose type excludes it, so it is settled
      // before the premiere is looked up.
      if (action === 'enter') return void enterPremiere(premiereId)
      // The premiere is looked up again by id, so that its present status counts. One that is no
      // longer in the list gives null, and nothing happens.
      const premiere = works.view.value.premiereItems?.find(({ id }) => id === premiereId)
      followWay(premiere ? premiereWay(premiere, action) : null)
    },
    'retry-region'(resource) {
      void works.read(resource, true)
      // The promo list also shows videos in the making, which `works.read` doesn't fetch.
      if (resource === 'promos') void promos.load(true)
    },
    'load-more-stories': works.loadMoreStories,
    'visible-pending': works.watchPending,
    'scroll-change': works.keepScrollTop,
    'first-screen-stable': works.settle,
  }
}
