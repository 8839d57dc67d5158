/*
 * Builds the starting state of a production from the story's title and the settings in
 * `PromoWorld`. The cast comes first, because the open reviews are picked from its things.
 * `newProduction` only returns the record; adding it to `promos.productions` is left to the
 * caller, and the sequence number counts on that.
 */
import { randomUUID } from 'node:crypto'
import { castStory, type Cast } from './casting'
import { newProductionPersons } from './persons/person-state'
import { now, type Production, type PromoWorld } from './promo-world'
import type { Review } from './review-record'

const FULL_CAPABILITIES: Production['capabilities'] = {
  confirm_new_and_save: true,
  confirm_character_age: true,
  asset_confirmation_snapshot: true,
  automatic_asset_handoff: true,
  automatic_object_assets: false,
  generated_asset_auto_use: false,
  video_start_after_assets: true,
  person_generation_start: true,
  person_numbered_names: true,
}

/** The story proposes one thing itself. */
export const openReviews = ({ things }: Cast): Review[] =>
  things.filter(({ requirementId }) => requirementId === 'prop-2').map((thing) => ({ thing, number: 1 }))

/**
 * Cuts the things short or goes round them again until there are `count`. With two things and a
 * count of five, the third and fourth get "-2" after their requirement ids and the fifth gets
 * "-3", so no id is shared between rounds. These copies don't match the exact id that
 * `openReviews` looks for.
 */
const repeatThings = (things: Cast['things'], count: number): Cast['things'] =>
  Array.from({ length: count }, (_, index) => {
    const thing = things[index % things.length]!
    const round = Math.floor(index / things.length)
    return round === 0 ? thing : { ...thing, requirementId: `${thing.requirementId}-${round + 1}` }
  })

export function newProduction(
  promos: PromoWorld,
  facts: Pick<Production, 'ownerId' | 'workId' | 'versionId' | 'title'> & Partial<Production>,
): Production {
  const isOfStory = ({ ownerId, workId }: Production): boolean => ownerId === facts.ownerId && workId === facts.workId
  // The cast follows from the title in `facts`.
  const { roles, things } = castStory(facts.title)
  // Without `thingCount` the things stay as the story gives them.
  const cast = { roles: promos.hasRoles ? roles : [], things: repeatThings(things, promos.thingCount ?? things.length) }
  // `facts` is spread last, so a caller can replace any default here, including the id, the cast
  // and the reviews. The maps and sets are made anew for each production, so no two share them by
  // default.
  return {
    id: `promo-${randomUUID()}`,
    origin: 'create',
    operationKey: randomUUID(),
    createdAt: new Date().toISOString(),
    sequence: promos.productions.filter(isOfStory).length + 1,
    admittedAtMs: now(promos),
    cast,
    reviews: promos.hasReviews ? openReviews(cast) : [],
    events: new Set(),
    capabilities: { ...FULL_CAPABILITIES, ...promos.capabilities },
    billingRound: 1,
    spentPoints: 0,
    draft: { item_ref: null, comment: '', pending: null },
    bindings: new Map(),
    generations: [],
    views: new Map(),
    uses: new Map(),
    batches: new Map(),
    photos: new Set(),
    persons: newProductionPersons(),
    handoffs: [],
    handedOverChoices: 0,
    revision: 0,
    toldDigest: '',
    ...facts,
  }
}
