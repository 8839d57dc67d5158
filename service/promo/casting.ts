/*
 * Makes up the cast of a story from its title and turns it into requirements. castStory picks two
 * roles, two props and two scenes by a number that it sums up from the title, so the same title
 * gets the same cast each time. needsOf spreads the cast into one flat list of needs, and their
 * ids are what bindings are stored under. thingOf goes back from such an id to the thing; roles
 * have no place there.
 */
import type { PromoRequirement } from '@/features/promo/workbench/records/promo-workspace'
import { FILM_THEMES, PROP_THEMES, type PropTheme, type SceneTheme } from './pictures/themes'

export const STAGES = { young: '青年', old: '老年' } as const
export type Stage = keyof typeof STAGES

export interface Role {
  roleId: string
  name: string
  intro: string
  stages: readonly Stage[]
}

export interface Thing {
  requirementId: string
  kind: 'prop' | 'scene'
  theme: PropTheme | SceneTheme
  name: string
  definition: string
}

/** Whom and what a story needs on the screen. */
export interface Cast {
  roles: readonly Role[]
  things: readonly Thing[]
}

export const thingOf = ({ cast }: { cast: Cast }, requirementId: unknown): Thing | undefined =>
  cast.things.find((thing) => thing.requirementId === requirementId)

const LEADS = ['林晚秋', '沈砚', '青禾', '老周']
const OTHERS = ['小满', '阿诺', '顾云', '我']

/** "外婆的红伞" is about 外婆 and a red umbrella. Other titles don't say whom they are about. */
export function castStory(title: string): Cast {
  // A title of another form leaves both who and thing undefined, and the picks below fill in.
  const [, who, thing] = /^(.{1,6})的(.{1,8})$/.exec(title) ?? []
  // "AB" gives 65 + 66 = 131. As 131 % 4 is 3, its roles are the last of each list, 老周 and 我.
  const seed = Array.from(title).reduce((sum, character) => sum + character.charCodeAt(0), 0)
  // The list must not be empty: the remainder would be NaN and the entry undefined, in spite of
  // the type.
  const pick = <Entry>(list: readonly Entry[], offset = 0): Entry => list[(seed + offset) % list.length]!
  const themes = Object.keys(PROP_THEMES) as PropTheme[]
  // Without a thing the whole title is searched. If several themes know a word in it, the first in
  // PROP_THEMES wins.
  const named = themes.find((name) => PROP_THEMES[name].words.test(thing ?? title))
  const first = named ?? pick(themes)
  // The first theme is taken out before picking, as the same seed could otherwise bring the same
  // prop twice. The scenes are kept apart in the same way.
  const second = pick(themes.filter((name) => name !== first))
  const places = Object.keys(FILM_THEMES) as SceneTheme[]
  const place = pick(places)
  return {
    roles: [
      { roleId: 'role-1', name: who ?? pick(LEADS), intro: '话少，心里装着人。', stages: ['young', 'old'] },
      { roleId: 'role-2', name: pick(OTHERS), intro: '离开以后，才听懂当年的话。', stages: ['young'] },
    ],
    things: [
      // There are no pictures of a thing that no theme knows, so the story gets another one.
      prop('prop-1', first, named && thing),
      prop('prop-2', second),
      scene('scene-1', place),
      scene('scene-2', pick(places.filter((name) => name !== place))),
    ],
  }
}

/**
 * The name from the title is used if a theme knows it. Otherwise undefined comes in, and the
 * theme's own name takes its place.
 */
function prop(requirementId: string, theme: PropTheme, name: string = PROP_THEMES[theme].name): Thing {
  return { requirementId, kind: 'prop', theme, name, definition: `${name}，${PROP_THEMES[theme].look}` }
}

function scene(requirementId: string, theme: SceneTheme): Thing {
  const { name, look } = FILM_THEMES[theme]
  return { requirementId, kind: 'scene', theme, name, definition: `${name}，${look}` }
}

/**
 * For example "role-1-young". It serves as the requirement's id and as its look_ref, so both have
 * to come from here.
 */
export const lookIdOf = ({ roleId }: Role, stage: Stage): string => `${roleId}-${stage}`
export const identityIdOf = ({ roleId }: Role): string => `${roleId}-identity`

const whole = { required: true, fulfillment_mode: 'exact_asset' as const, embedded_in: null, dependencies: [] }
const fact = (key: string, value: string) => ({ key, value, origin: 'source_fact' as const })

export type Need = PromoRequirement & { definition: string }

/** Everything as requirements. A role needs to be somebody, and a look for each of its ages. */
export function needsOf({ roles, things }: Cast): Need[] {
  // A role gives its identity first and then a look for each stage. The cast of castStory makes
  // three needs for role-1 and two for role-2, and nine with its four things.
  const ofRoles = roles.flatMap((role): Need[] => {
    const { roleId, name, intro } = role
    const shared = { ...whole, entity_ref: roleId, character_name: name, character_intro: intro }
    const looks = role.stages.map((stage): Need => {
      const requirementId = lookIdOf(role, stage)
      return {
        ...shared,
        kind: 'character_look',
        requirement_id: requirementId,
        look_ref: requirementId,
        constraints: [fact('age_stage', STAGES[stage])],
        definition: `${name}的${STAGES[stage]}时期。${intro}`,
      }
    })
    const identity = {
      ...shared,
      kind: 'character_identity',
      requirement_id: identityIdOf(role),
      look_ref: null,
    } as const
    return [{ ...identity, constraints: [fact('display_name', name)], definition: intro }, ...looks]
  })
  // A thing is its own entity, so both references are the same id. A role's needs share the role's
  // id instead.
  const ofThings = things.map(({ requirementId, kind, name, definition }): Need => ({
    ...whole,
    kind,
    requirement_id: requirementId,
    entity_ref: requirementId,
    look_ref: null,
    constraints: [fact('display_name', name)],
    definition,
  }))
  return [...ofRoles, ...ofThings]
}
