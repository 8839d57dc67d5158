import { prolificTeller } from '../creation/stories/many-manuscripts'
import { sampleTeller } from '../creation/stories/sample-manuscripts'
import { needsOf } from './casting'
import { libraryOf, versionOf } from './library'
import { newProduction, openReviews } from './new-production'
import { now, type Production, type PromoWorld } from './promo-world'

/** A version of a story, of which a video can be made. */
export interface Source {
  workId: string
  versionId: string
  title: string
}

const SECOND_MS = 1000
const DAY_MS = 86_400_000
type State = (production: Production, promos: PromoWorld) => void

/** Gives every requirement something, and hands all over. */
const choose: State = (production, promos) => {
  const [first] = libraryOf(promos, production.ownerId)
  for (const { requirement_id: id } of needsOf(production.cast)) {
    if (first)
      production.bindings.set(id, { origin: 'library', libraryVersion: first.version, media: first.media, revision: 1 })
  }
  production.handedOverChoices = production.bindings.size
  production.handoffs.push(versionOf(`handoff-${production.id}-1`))
}

const film =
  (secondsAgo: number, halt?: Production['halt']): State =>
  (production, promos) => {
    choose(production, promos)
    const [handoff] = production.handoffs
    if (handoff) production.video = { handoff, language: 'mandarin', startedAtMs: now(promos) - secondsAgo * SECOND_MS }
    production.halt = halt
    production.spentPoints = 680
  }

/** One in every state that a production can be in, by the name that its id ends with. */
const STATES: Record<string, State> = {
  preparing: (production, promos) => {
    production.admittedAtMs = now(promos) + DAY_MS
  },
  confirming: (production, promos) => {
    production.admittedAtMs = now(promos) - 60 * SECOND_MS
  },
  /** Nobody plays in it. */
  things: (production, promos) => {
    production.admittedAtMs = now(promos) - 60 * SECOND_MS
    production.cast = { ...production.cast, roles: [] }
  },
  /** One of its things is proposed by the story itself. */
  reviewing: (production, promos) => {
    production.admittedAtMs = now(promos) - 60 * SECOND_MS
    production.reviews = openReviews(production.cast)
  },
  /** Its things and places are chosen for its creator, one after the other. */
  automatic: (production) => {
    const chosen = { automatic_object_assets: true, generated_asset_auto_use: true }
    production.capabilities = { ...production.capabilities, ...chosen }
  },
  filming: film(5),
  budget: film(30, 'budget'),
  failed: film(30, 'failed'),
  delivered: film(600),
  unplayable: (production, promos) => {
    film(600)(production, promos)
    production.brokenCodings = 1
  },
  waiting: (production) => {
    production.admittedAtMs = null
  },
  blocked: (production) => {
    production.halt = 'assembly'
  },
  stopped: (production) => {
    production.isAbandoned = true
  },
  'timed-out': (production, promos) => {
    production.admittedAtMs = now(promos) - 60 * SECOND_MS
    production.halt = 'timed_out'
  },
}

/** They are spread over all stories, so that some have two. */
export function addSampleProductions(promos: PromoWorld, ownerId: string, sources: readonly Source[]): void {
  const owners = new Map([
    [sampleTeller(), 'sample'],
    [prolificTeller(), 'many'],
  ])
  const owner = owners.get(ownerId)
  if (!owner) return
  for (const [index, [name, bring]] of Object.entries(STATES).entries()) {
    const source = sources[index % sources.length]
    if (!source) return
    const createdAt = new Date(Date.now() - (index + 1) * DAY_MS).toISOString()
    const names = { id: `promo-${owner}-${name}`, operationKey: `${owner}-${name}` }
    const production = newProduction(promos, { ownerId, ...source, ...names, createdAt })
    bring(production, promos)
    promos.productions.push(production)
  }
}
