/*
 * Counts how many required props and scenes already have a registered asset, and tells whether the
 * automatic work on the others has stalled. Requirements decide which ids count, coverage says
 * which are ready, and the first assets only affect the stalled flag.
 */
import type { PromoWorkspace } from '../records/promo-workspace'
import { isSeparatelyFulfilled } from '../requirement-rules'

export interface ObjectAssetProgress {
  ready: number
  total: number
  stalled: boolean
}

interface FirstAssets {
  state: string
  items: readonly { state: string; requirement_ids: readonly string[] }[]
}

/** How far the props and scenes are that nobody has to choose. Null when there are none to wait for. */
export function objectAssetProgress(
  workspace: PromoWorkspace | null | undefined,
  firstAssets: FirstAssets | null | undefined,
): ObjectAssetProgress | null {
  if (workspace?.capabilities.automatic_object_assets !== true) return null
  const objects = workspace.requirements.filter(
    (one) => (one.kind === 'prop' || one.kind === 'scene') && isSeparatelyFulfilled(one),
  )
  const ids = new Set(objects.map((one) => one.requirement_id))
  // Optional items, characters and requirements without a picture of their own stay out of both
  // numbers.
  const required = workspace.coverage.items.filter((item) => item.required && ids.has(item.requirement_id))
  const pending = required.filter((item) => item.state !== 'registered_bindable').map((item) => item.requirement_id)
  // Also covers the case where nothing is required, so a result has at least one item pending.
  if (pending.length === 0) return null
  // Trouble with an asset that is already registered doesn't stall anything.
  const needsHelp = firstAssets?.items.some(
    (item) => item.state === 'needs_attention' && item.requirement_ids.some((one) => pending.includes(one)),
  )
  return {
    ready: required.length - pending.length,
    total: required.length,
    stalled: firstAssets?.state === 'stopped' || firstAssets?.state === 'needs_attention' || needsHelp === true,
  }
}
