/*
 * Each press of back takes one step: landscape ends if `exitLandscape` did something, else clean
 * mode ends, else `leave` heads for home.
 */
import { isRootTabRoute } from '@/lib/routes/root-tabs'
import { goBackOrSwitchTab, pageStack, switchTab } from '@/platform/page-host'
import type { PlayerPageCore } from './player-page-core'

const HOME = '/pages/consume/home'

/** The way back leaves the landscape, then the clean view, and at last the player. */
export function createPlayerBack(core: PlayerPageCore, exitLandscape: () => boolean) {
  const { view, memory } = core
  let isLeaving = false

  async function leave(): Promise<void> {
    // Further presses are ignored during `leave` only when the page was entered from home; a
    // navigation that fails takes presses again.
    isLeaving = memory.isEnteredFromHome
    const below = pageStack().at(-2)?.route
    const isHomeBelow = below !== undefined && `/${below}` === HOME
    // Stack routes come without the leading slash. With nothing below, `below` is undefined and
    // `switchTab` is used.
    const isOtherBelow = below !== undefined && !memory.isEnteredFromHome && !isRootTabRoute(`/${below}`)
    const outcome = await (isHomeBelow || isOtherBelow ? goBackOrSwitchTab(HOME) : switchTab(HOME))
    if (!outcome.ok) isLeaving = false
  }

  function goBack(): void {
    if (isLeaving) return
    if (exitLandscape()) return
    if (view.isCleanMode.value) view.isCleanMode.value = false
    else void leave()
  }

  return {
    goBack,
    /** The page is shown again. */
    forgetLeaving: () => void (isLeaving = false),
  }
}
