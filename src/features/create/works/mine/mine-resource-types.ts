import type { MineResourceKind, MineResources, WorksTab } from './mine-resource-kinds'

export interface MineResourceState<Data> {
  data?: Data
  loaded: boolean
  pending: boolean
  /** There is nothing to show, and the last load has failed. */
  error: boolean
}

/** Where the cache gets everything from. */
export interface MineResourceSource {
  /** Throws when it fails. */
  load<Kind extends MineResourceKind>(kind: Kind, signal: AbortSignal, cursor?: string): Promise<MineResources[Kind]>
  /** Whether one of the named works has moved on since its list was read. Throws when it fails. */
  checkStatuses<Tab extends WorksTab>(
    tab: Tab,
    ids: readonly string[],
    data: MineResources[Tab],
    signal: AbortSignal,
  ): Promise<boolean>
  /** Whether a copy that the phone kept can be shown. */
  validate(kind: MineResourceKind, data: unknown): boolean
}
