/*
 * Pins down how the chat reads short texts and codes: phrases that end an interview, story card
 * codes, the reasons and error codes of assessments, and which of two story revisions is newer.
 * The cases are tables of input and expected output, run straight against pure functions with no
 * server or clock.
 */
import { expect, it } from 'vitest'
import * as finish from './interview/finish-phrases'
import { assessmentErrorCode, localizeAssessmentReason } from './materials/material-assessment'
import { normalizeStorySelectionCode, storyCardBlockerMessage, storyCardBlockers } from './story-card-status'
import { isNewerRevision } from './story-revision'

const patterns = {
  done: finish.INTERVIEW_DONE_PHRASE_PATTERN,
  intent: finish.FINISH_INTERVIEW_INTENT_PATTERN,
  write: finish.WRITE_NOVEL_REQUEST_PATTERN,
  finishAndWrite: finish.FINISH_AND_WRITE_PATTERN,
  told: finish.STORY_TOLD_PATTERN,
  forMe: finish.WRITE_FOR_ME_PATTERN,
  consent: finish.INTERVIEW_CONSENT_REPLY_PATTERN,
}

// The first column is typed by the keys of `patterns`, so a misspelt name fails type checking.
it.each<[keyof typeof patterns, string]>([
  ['done', '好的，开始整理故事吧'],
  ['intent', '我觉得采访差不多了吧'],
  ['intent', '结束采访，然后开始整理素材'],
  ['write', '我要写小说了。'],
  ['write', '不用继续采访了，想写小说'],
  ['finishAndWrite', '完成采访，并开始写小说吧'],
  ['told', '我想讲的故事就这些了！'],
  ['forMe', '麻烦你帮我写故事吧'],
  ['consent', '结束采访，并开始整理故事'],
])('hears in "%s" that the interview is over: %s', (name, reply) => {
  expect(patterns[name].test(finish.trimSentenceEnd(reply))).toBe(true)
  // The phrase has to be the whole reply. Once the user goes on talking after it, the interview
  // isn't over.
  expect(patterns[name].test(finish.trimSentenceEnd(`${reply}可是她`))).toBe(false)
})

// Spaces around a code are ignored and a plain English message is understood as well, but a
// general code such as `conflict` says nothing about the story card and gives null.
it.each([
  [' creation_story_single_live ', 'single_live_story'],
  ['another story is in progress: s1', 'single_live_story'],
  ['creation_story_needs_confirmation', 'selection_needs_confirmation'],
  ['interview_drift', 'interview_drift'],
  ['conflict', null],
  [undefined, null],
])('reads the story card code %o as %o', (code, status) => {
  expect(normalizeStorySelectionCode(code)).toBe(status)
})

it('says what keeps a card from being confirmed', () => {
  const blockers = storyCardBlockers({
    fieldErrors: [
      { field: 'blockers', message: 'A' },
      { field: 'x', message: 'B' },
    ],
  })
  // Only errors filed under the field `blockers` count; the one for `x` is dropped.
  expect(blockers).toEqual(['A'])
  expect(storyCardBlockerMessage({ code: 'selection_failed', blockers: ['A', 'B'] })).toMatch(/。（A；B）$/)
})

// `constructor` stands for names that every object inherits: it must get the fallback, not a
// built-in function. A reason already in Chinese is shown as it is, and a blank one stays blank
// instead of taking the fallback.
it.each([
  ['emotion-cause', '情绪原因'],
  ['unheard of', '待补充'],
  ['constructor', '待补充'],
  ['还差一个地点', '还差一个地点'],
  ['  ', ''],
])('shows the reason %o as %s', (reason, shown) => {
  expect(localizeAssessmentReason(reason, '待补充')).toBe(shown)
})

it('finds the code of a failed assessment wherever it stands', () => {
  const normalize = (code: unknown) => (code === 'snapshot_unreadable' ? code : null)
  // The outer `conflict` is not accepted by `normalize`, so the search goes on to the nested code.
  // The stub compares exactly, which shows that the spaces are trimmed before it is called.
  expect(assessmentErrorCode({ code: 'conflict', error: { code: ' snapshot_unreadable ' } }, normalize)).toBe(
    'snapshot_unreadable',
  )
  expect(assessmentErrorCode(undefined, normalize)).toBeNull()
})

// The higher revision wins, and on a tie the later `updatedAt` does. A tie without dates keeps
// what is stored. Without a stored revision any numbered one is accepted, but `'x'` is no number
// and replaces nothing.
it.each([
  [undefined, {}, true],
  [{ revision: 3 }, { revision: 2 }, false],
  [{ revision: 3, updatedAt: '2026-01-01' }, { revision: 3, updatedAt: '2026-01-02' }, true],
  [{ revision: 3 }, { revision: 3 }, false],
  [{}, { revision: 1 }, true],
  [{ revision: 3 }, {}, false],
  [{}, { revision: 'x' }, false],
])('replaces %o by %o: %s', (stored, next, isNewer) => {
  expect(isNewerRevision(stored, next)).toBe(isNewer)
})
