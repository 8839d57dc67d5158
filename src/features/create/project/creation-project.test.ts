/*
 * Checks how a stored story is decoded and what the review functions make of the result. Most
 * inputs are deliberately incomplete or of the wrong type, and go through decodeCreationProject as
 * a server's answer would. The item helper supplies a review item that fits the outline draft used
 * further down, and each case changes only what it is about.
 */
import { expect, it } from 'vitest'
import { decodeCreationProject, outlineChapters } from './creation-project'
import { activeReviewItem, isReviewSnapshot, reviewMessages } from './review-items'

it('reads a story however much of it is missing or odd, and keeps what it does not know', () => {
  const odd = { outline: { draft: { id: 3, content: [] }, confirmed: 'yes' }, method: 5 }
  const project = decodeCreationProject({
    storyId: 's1',
    assets: odd,
    readiness: { ready: 1, blockers: ['', 7, ' 大纲 '] },
    focus: null,
    reviewLedger: { items: [7, { stage: 'outline' }] },
    outlineDiscussion: { version: 2 },
  })
  // A 1 isn't a boolean, so ready is false; " 大纲 " is trimmed, while "" and 7 are dropped.
  // outlineDiscussion isn't in the schema and has to survive.
  expect(project).toMatchObject({
    version: 0,
    assets: { outline: { status: 'missing', draft: { id: '', content: {} }, confirmed: null } },
    readiness: { ready: false, blockers: ['大纲'], materialHash: '' },
    focus: { mode: 'interview' },
    reviewLedger: { items: [{ stage: 'outline', id: '' }] },
    outlineDiscussion: { version: 2 },
  })
  expect(decodeCreationProject({ storyId: 's1' })).toMatchObject({ assets: {}, readiness: { blockers: [] } })
  expect(decodeCreationProject({ storyId: '' })).toBeNull()
})

/**
 * assetRevisionId and assetHash match the id and hash of the draft in the summary test; changing
 * either side breaks the link.
 */
const item = (id: string, changes: object = {}) => ({
  id,
  stage: 'outline',
  status: 'draft',
  script: '三章',
  scriptHash: 'h',
  assetRevisionId: 'v1',
  assetHash: 'a1',
  ...changes,
})

it.each<[chosen: string | null, what: string, changes: object]>([
  ['i2', 'the first open item of the stage', {}],
  ['i1', "the server's choice, though it is confirmed", { currentReviewItem: { id: 'i1' } }],
  ['i3', 'another stage that has open items, when this one has none', { focus: { mode: 'creation', stage: 'method' } }],
  [null, 'nothing without a ledger', { reviewLedger: undefined }],
])('goes on with %s: %s', (chosen, _what, changes) => {
  // i3 stands before i2 on purpose: choosing i2 shows that the stage in focus counts for more than
  // the place in the list.
  const items = [item('i1', { status: 'confirmed' }), item('i3', { stage: 'characters' }), item('i2')]
  const focus = { mode: 'creation', stage: 'outline' }
  const project = decodeCreationProject({ storyId: 's1', focus, reviewLedger: { items }, ...changes })
  expect(activeReviewItem(project)?.id ?? null).toBe(chosen)
})

it('says a summary only of the very text that it sums up', () => {
  const draft = { id: 'v1', hash: 'a1', content: { chapters: [{ id: ' ', title: ' 雪夜 ' }, 5, {}] } }
  const read = (changes: object = {}) =>
    decodeCreationProject({
      storyId: 's1',
      assets: { outline: { draft: { ...draft, ...changes } } },
      reviewLedger: { items: [item('i1')] },
    })
  expect(reviewMessages(read(), 5)).toMatchObject([{ content: '三章', timestamp: 6 }])
  // The same revision id with another hash is another text, so its summary is withheld.
  expect(reviewMessages(read({ hash: 'a2' }), 5)).toEqual([])
  const project = read()
  // The 5 is dropped before the chapters are numbered, which makes the empty object "chapter-2"
  // and not "chapter-3".
  expect(project && outlineChapters(project)).toEqual([
    { id: 'chapter-1', title: '雪夜' },
    { id: 'chapter-2', title: '' },
  ])
})

// Each false row spoils one member: a blank script, a version that isn't whole, a stage that
// doesn't exist.
it.each([
  [true, {}],
  [false, { script: ' ' }],
  [false, { expectedVersion: 0.5 }],
  [false, { stage: 'title' }],
])('knows (%s) what was to be confirmed: %j', (isWhole, changes) => {
  const snapshot = { ...item('i1'), storyId: 's1', itemId: 'i1', expectedVersion: 0, ...changes }
  expect(isReviewSnapshot(snapshot)).toBe(isWhole)
})
