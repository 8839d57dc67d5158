import type { PersonRecord } from '@/features/promo/characters/person-records'
import type { PromoDraft } from '@/features/promo/creations/creation-record'
import type { PromoAssetSnapshotCommand } from '@/features/promo/workbench/commands/local-confirmation'
import type { DubLanguage } from '@/features/promo/workbench/dub-languages'
import type { PromoUseView } from '@/features/promo/workbench/records/asset-use'
import type { PromoMediaRef, PromoVersionRef } from '@/features/promo/workbench/records/fields'
import type { PromoWorkspace } from '@/features/promo/workbench/records/promo-workspace'
import type { CreationWorld } from '../creation/creation-world'
import type { Cast } from './casting'
import type { Film } from './films/film-record'
import type { ProductionPersons } from './persons/person-state'
import type { Review } from './review-record'

/** An asset that a requirement can have. */
export interface ChosenAsset {
  origin: 'library' | 'new_result'
  libraryVersion: PromoVersionRef
  media: PromoMediaRef[]
  /** What its owner keeps of it once it is used. */
  kept?: LibraryAsset
}

/** What a requirement has. */
export interface Binding extends ChosenAsset {
  revision: number
}

/** Pictures that are drawn for a prop or a scene. */
export interface Generation {
  operationKey: string
  requirementId: string
  description: string
  creationMode: 'ai' | 'photo'
  startedAtMs: number
  /** Grows with everything that is drawn for the requirement. */
  taskRevision: number
  /** How often it was begun, and the key of the last time. */
  runs: number
  resumeKey?: string
  pictures: string[]
  isDoomed: boolean
  isUsedOnSuccess: boolean
}

/** Something that was looked at and is taken for its requirement. */
export interface AssetUse {
  operationKey: string
  viewRef: string
  startedAtMs: number
  /** "unbound": something else was chosen meanwhile. */
  outcome?: { revision: number } | 'unbound'
}

/** All that was confirmed at once. */
export interface Batch {
  command: PromoAssetSnapshotCommand
  /** What was confirmed, by the requirements that get it. */
  assets: [string, ChosenAsset][]
  /** Who was chosen for the roles, as views of them. */
  persons: { operationKey: string; viewRef: string }[]
  startedAtMs: number
  outcome?: 'completed' | 'review_required'
}

export interface VideoStart {
  handoff: PromoVersionRef
  language: DubLanguage
  startedAtMs: number
}

/** One attempt to make a promo video of a version of a story. All its times are those of `now`. */
export interface Production {
  id: string
  ownerId: string
  workId: string
  versionId: string
  origin: 'mine' | 'create'
  title: string
  /** The key under which it was created. */
  operationKey: string
  createdAt: string
  /** Counts the productions of a story. */
  sequence: number
  /** It begins when its creator says so. */
  admittedAtMs: number | null
  cast: Cast
  capabilities: PromoWorkspace['capabilities']
  /** Something stands in the way of going on. */
  halt?: 'assembly' | 'budget' | 'failed' | 'timed_out'
  isAbandoned?: boolean
  /** Its film can't be played at first. */
  brokenCodings?: number
  billingRound: number
  /** What its work has cost so far. */
  spentPoints: number
  draft: PromoDraft
  reviews: Review[]
  /** What was said of them, by the keys under which it came. */
  events: Set<string>
  bindings: Map<string, Binding>
  generations: Generation[]
  /** What somebody has looked at, and the asset that is behind it. */
  views: Map<string, { view: PromoUseView; asset: ChosenAsset; readyAtMs: number }>
  uses: Map<string, AssetUse>
  batches: Map<string, Batch>
  persons: ProductionPersons
  /** By the keys under which they came. */
  photos: Set<string>
  handoffs: PromoVersionRef[]
  /** How many choices there had been when they were handed over last. */
  handedOverChoices: number
  /** Begins the video as soon as all assets are there. */
  startRequest?: { operationKey: string; language: DubLanguage }
  video?: VideoStart
  /** Grows whenever the record reads differently. */
  revision: number
  toldDigest: string
}

/** Something that its owner can use again in every production. */
export interface LibraryAsset {
  id: string
  kind: 'prop' | 'scene'
  /** What it can stand for. */
  theme: string
  name: string
  version: PromoVersionRef
  media: PromoMediaRef[]
  creationMode?: 'ai' | 'photo'
}

export interface PromoWorld {
  /** How long work takes: 1 as a person would see it, 0 at once. */
  pace: number
  /** When the pace was set, in the world's time and in ours. */
  paced: { atMs: number; realMs: number }
  /** What a creator must have to begin. */
  initialPoints: number | null
  /** Stories that are begun from now on have people in them. */
  hasRoles: boolean
  /** So many props and scenes do stories need that are begun from now on; null: what their title tells. */
  thingCount: number | null
  /** So many people are in libraries that nobody has opened yet; null: a few of every kind for those who have samples. */
  personCount: number | null
  /** Productions that are begun from now on have candidates of the story itself. */
  hasReviews: boolean
  /** How long a view takes that nobody has asked for yet. */
  viewSeconds: number
  /** Batches go on while their creator chooses a language. */
  hasBackgroundBatches: boolean
  /** What differs in productions that are begun from now on. */
  capabilities: Partial<PromoWorkspace['capabilities']>
  productions: Production[]
  ownersWithSamples: Set<string>
  library: Map<string, LibraryAsset[]>
  persons: Map<string, PersonRecord[]>
  /** Promo videos by their owners; null where one was deleted. */
  films: Map<string, Map<string, Film | null>>
  /** How often somebody's library has changed. */
  libraryChanges: number
}

interface WithPromos {
  promos?: PromoWorld
}

export function promosIn(creation: CreationWorld): PromoWorld {
  const holder: CreationWorld & WithPromos = creation
  const start = Date.now()
  return (holder.promos ??= {
    pace: 1,
    paced: { atMs: start, realMs: start },
    initialPoints: 1000,
    hasRoles: true,
    thingCount: null,
    personCount: null,
    hasReviews: false,
    viewSeconds: 0,
    hasBackgroundBatches: false,
    capabilities: {},
    productions: [],
    ownersWithSamples: new Set(),
    library: new Map(),
    persons: new Map(),
    films: new Map(),
    libraryChanges: 0,
  })
}

const FASTEST = 1e-6

/** The time in which everything is made. It runs faster when the pace is less than 1, also for what is under way. */
export const now = ({ pace, paced }: PromoWorld): number =>
  paced.atMs + (Date.now() - paced.realMs) / Math.max(FASTEST, pace)

export function setPace(promos: PromoWorld, pace: number): void {
  promos.paced = { atMs: now(promos), realMs: Date.now() }
  promos.pace = pace
}
