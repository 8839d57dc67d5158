import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoConfirmationPanel, PromoPreparationContext } from './preparation-types'

export const ORIGINAL_PENDING = 'pending-original'

export const readyTiles = ({ displayState }: PromoPreparationContext): PromoAssetTile[] =>
  displayState.tiles.filter((tile) => tile.state === 'ready')

/** Nothing has changed since the panel was made. */
export function currentPanel(context: PromoPreparationContext, tileKey: string): PromoConfirmationPanel | undefined {
  const panel = context.previews.get(tileKey)
  return panel?.fingerprint === context.stamp ? panel : undefined
}

/** The server is still at it: asking again is worth it. */
export const isStillPrepared = ({ view, issue }: PromoConfirmationPanel): boolean =>
  view?.state === 'pending' && issue !== ORIGINAL_PENDING

/** Works out anew what can be said of all panels together. */
export function refreshPanelState(context: PromoPreparationContext): void {
  const panels = readyTiles(context).map((tile) => currentPanel(context, tile.key))
  const blocked = panels.filter((panel) => panel?.mode === 'blocked' && panel.issue !== ORIGINAL_PENDING)
  const hasOpen = panels.some((panel) => panel?.mode !== 'blocked')
  context.error = null
  if (panels.includes(undefined)) context.state = 'loading'
  else if (hasOpen || blocked.length === 0) context.state = 'ready'
  else if (blocked.every((panel) => panel?.view?.state === 'pending')) context.state = 'waiting'
  else {
    context.state = 'failed'
    context.error = blocked[0]?.issue
  }
}
