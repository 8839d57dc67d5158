/*
 * Runs the stage requirements and the picture names against small hand-made stories. The story
 * helper turns one list of requirements into both a workspace and a decoded production, then
 * passes the same pair through building, filtering and the waiting message, so a case can check
 * whichever result it needs. The picture-name cases work on their own, with a stage item and
 * made-up generations.
 */
import { describe, expect, it } from 'vitest'
import { decodePromoCreation } from '../../creations/creation-record'
import { creation } from '../../creations/test-creation'
import { requirement } from '../../workbench/records/test-records'
import { operation, readWorkspace, stageItem } from '../../workbench/tiles/test-stage'
import { promoObjectImageNames } from './image-names'
import { buildPromoStageRequirements, charactersPreparingMessage, visibleStageRequirements } from './requirements'

/**
 * An empty age leaves the constraints empty, which is how a look without an age is made. The extra
 * fields are spread last, so they win over the ones set here: the identity cases replace the kind
 * that way.
 */
const look = (id: string, entity: string, age: string, more: object = {}) =>
  requirement(id, 'character_look', {
    entity_ref: entity,
    constraints: age ? [{ key: 'age_stage', value: age, origin: 'source_fact' }] : [],
    ...more,
  })

type Needed = ReturnType<typeof requirement> & Record<string, unknown>

/**
 * Bindings and coverage are derived from the same list, so their requirement ids match. The
 * item_ref gets a "row-" prefix to keep it different from the requirement id: code that mixed up
 * the two would fail here.
 */
function story(requirements: Needed[], capabilities: object = {}) {
  const workspace = readWorkspace({
    requirements,
    capabilities,
    selected_assets: [],
    coverage: {
      state: 'incomplete',
      handoff_revision: 0,
      handoff: null,
      items: requirements.map((one) => ({
        requirement_id: one.requirement_id,
        state: 'missing_candidate',
        required: true,
        binding_revision: 0,
      })),
    },
  })
  const production = decodePromoCreation(
    creation({
      requirements: {
        bindings: requirements.map((one) => ({
          item_ref: `row-${one.requirement_id}`,
          requirement_id: one.requirement_id,
          kind: one.kind,
          subject_ref: one.entity_ref,
          definition: '旧物',
        })),
      },
    }),
  )
  const items = buildPromoStageRequirements(production, workspace)
  return {
    items,
    visible: visibleStageRequirements(items, workspace).map(({ id }) => id),
    message: charactersPreparingMessage(production, workspace),
  }
}

// lin-coat is named as leader by itself and by lin-rain, so one item carries both ids. It is
// required although lin-coat itself is not, because lin-rain is. The identity makes no item, yet
// its binding still counts towards the numbering: lin is 1 and ferryman 2.
it('makes one item of looks of one age, and numbers people without a name', () => {
  const { items } = story([
    look('lin-identity', 'lin', '', { kind: 'character_identity' }),
    look('lin-coat', 'lin', '青年', { confirmation_requirement_id: 'lin-coat', required: false }),
    look('lin-rain', 'lin', '青年', { confirmation_requirement_id: 'lin-coat' }),
    look('lin-old', 'lin', '老年'),
    look('ferryman', 'ferryman', '中年'),
  ])
  expect(items.map(({ id, name, variant, required, sourceIds }) => [id, name, variant, required, sourceIds])).toEqual([
    ['lin-coat', '人物 1', '青年', true, ['lin-coat', 'lin-rain']],
    ['lin-old', '人物 1', '老年', true, ['lin-old']],
    ['ferryman', '人物 2', '中年', true, ['ferryman']],
  ])
})

// The look's own name is blank and is skipped, so the trimmed name on the identity with the same
// entity_ref is used.
it('takes the name that anything about a person tells', () => {
  const { items } = story([
    look('lin-identity', 'lin', '', { kind: 'character_identity', character_name: ' 林晚 ' }),
    look('lin-young', 'lin', '青年', { character_name: '' }),
  ])
  expect(items.map(({ name }) => name)).toEqual(['林晚'])
})

const unseen = [{ key: 'planned_visual_confirmation', value: 'unspecified', origin: 'visual_derivation' }]

// The constraint in "unseen" takes the key out of the visible items. With automatic object assets
// the umbrella goes too, and the character stays.
it('hides what nobody will see, and what is chosen without the creator', () => {
  const needed = [
    look('lin', 'lin', '青年'),
    requirement('umbrella'),
    requirement('key', 'prop', { constraints: unseen }),
  ]
  expect(story(needed).visible).toEqual(['lin', 'umbrella'])
  expect(story(needed, { automatic_object_assets: true }).visible).toEqual(['lin'])
})

// The patterns for the last two rows match an empty message. Two people may share an age because
// looks are compared by person and age together, while a story without character bindings ends
// before any look is read.
it.each([
  ['a look without an age', [look('a', 'lin', '青年'), look('b', 'lin', '')], /^人物年龄信息待整理/],
  [
    'two looks of one age that nobody has merged',
    [look('a', 'lin', '青年'), look('b', 'lin', '青年')],
    /^同龄人物资料待归并/,
  ],
  ['two looks of one age of two people', [look('a', 'lin', '青年'), look('b', 'ferryman', '青年')], /^$/],
  ['no people', [requirement('umbrella')], /^$/],
])('says what is still missing for %s', (_, needed, message) => {
  expect(story(needed).message).toMatch(message)
})

describe('the names of drawn pictures', () => {
  const umbrella = stageItem('umbrella', { name: '旧伞（黑色）' })
  // The digest is built from the digit and the position, for example "a0" filled up with "f" to 64
  // characters. Two generations given the same digit therefore share digests, which is how a
  // repeated picture is made.
  const drawn = (key: string, count: number, digit: string) => {
    const one = operation(
      key,
      Array.from({ length: count }, (_, at) => `${at}`),
    )
    one.candidates.forEach((candidate, at) => (candidate.outputs.image.sha256 = `${digit}${at}`.padEnd(64, 'f')))
    return one
  }

  // Generation 1 has two pictures, so its second is "1-2"; generation 2 has one and gets no second
  // number. The bracketed part of the item's name is dropped.
  it('count the generations, and the pictures of each', () => {
    const names = promoObjectImageNames([umbrella], [drawn('first', 2, 'a'), drawn('second', 1, 'b')])
    expect(names['result-first-set-first-1']).toBe('旧伞1-2')
    expect(names['result-second-set-second-0']).toBe('旧伞2')
  })

  // Both generations hold the digest a0, so the key made from the digest is ambiguous and maps to
  // an empty name. The key made from the result still tells them apart.
  it('leave out a picture that was drawn twice', () => {
    const names = promoObjectImageNames([umbrella], [drawn('first', 1, 'a'), drawn('second', 1, 'a')])
    expect(names[`prop:${'a0'.padEnd(64, 'f')}:1200`]).toBe('')
    expect(names['result-first-set-first-0']).toBe('旧伞1')
  })
})
