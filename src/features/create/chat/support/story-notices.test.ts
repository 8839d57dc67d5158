/*
 * Checks which rows a chat shows and which of them are kept. The first tests give messages,
 * notices and a project to `collectChapterNotices` and compare the merged rows, which run in order
 * of time with the draft under review at the end. The last test sends rows through
 * `historyCacheMessages` and then `isCachedChatMessage`, so that what is kept also passes the
 * check for reading it back.
 */
import { expect, it } from 'vitest'
import { decodeCreationProject } from '../../project/creation-project'
import type { CreationNotice } from '../api/creation-notices'
import type { ChatDisplayMessage } from '../messages/display-message'
import { collectChapterNotices } from './chapter-notices'
import { historyCacheMessages, isCachedChatMessage } from './chat-snapshots'

/**
 * Points to revision `v1` and hash `h1`, the same as the outline draft below. Its script becomes
 * the text of the closing review row.
 */
const item = {
  id: 'i1',
  stage: 'outline',
  status: 'draft',
  assetRevisionId: 'v1',
  assetHash: 'h1',
  script: '三章，从雪夜讲起。',
  scriptHash: 's1',
}
const project = decodeCreationProject({
  storyId: 's1',
  assets: {
    outline: {
      status: 'draft',
      draft: { id: 'v1', hash: 'h1', content: { chapters: [{ id: 'ch1', title: '雪夜' }, { id: 'ch2' }] } },
    },
  },
  focus: { mode: 'creation', stage: 'outline' },
  reviewLedger: { items: [item] },
})
const message = (id: string, timestamp: number, changes: Partial<ChatDisplayMessage> = {}): ChatDisplayMessage => ({
  id,
  role: 'assistant',
  content: id,
  timestamp,
  ...changes,
})
const notice = (noticeId: string, changes: Partial<CreationNotice>): CreationNotice => ({
  noticeId,
  operationId: 'o1',
  storyId: 's1',
  kind: 'chapter_confirmed',
  stage: 'outline',
  resultHash: 'h',
  createdAt: new Date(1000).toISOString(),
  ...changes,
})

const at = (seconds: number): string => new Date(seconds * 1000).toISOString()

// The second `n1` repeats an id and adds no row at one second; `n5`, an update, and `n6`, a
// confirmation without a chapter, add none either. `ch2` has no title and is named by its number
// alone, while `gone` isn't in the outline and gets a general wording.
it('tells what has happened to the story between the messages, and ends with what is to be confirmed', () => {
  const notices = [
    notice('n1', { chapterId: 'ch1' }),
    notice('n1', { chapterId: 'ch2' }),
    notice('n2', { chapterId: 'ch2', createdAt: at(300) }),
    notice('n3', { chapterId: 'gone', kind: 'asset_generated' }),
    notice('n4', { kind: 'asset_generated', stage: 'characters' }),
    notice('n5', { kind: 'asset_updated' }),
    notice('n6', {}),
  ]
  const rows = collectChapterNotices([message('早', 500), message('晚', 200_000)], notices, project)
  expect(rows.map(({ content }) => content)).toEqual([
    '早',
    '第 1 章 · 雪夜已确认',
    '该章节已生成',
    '人物侧写概要卡已生成',
    '晚',
    '第 2 章已确认',
    item.script,
  ])
  // One millisecond after the newest row: `n2` at 300 seconds stands at 300,000, so the review
  // gets 300,001 and stays last.
  expect(rows.at(-1)).toMatchObject({ id: 'creation-review:s1:i1:v1:s1', timestamp: 300_001 })
})

it('says once that the whole outline was confirmed, in a line that stays while its chapters come in', () => {
  const chapters = ['ch1', 'ch2'].map((chapterId, index) =>
    notice(`n${index}`, { chapterId, createdAt: at(10 + index * 20) }),
  )
  const tell = (count: number): ChatDisplayMessage | undefined =>
    collectChapterNotices([], chapters.slice(0, count), null)[0]
  expect(tell(1)?.assetNotice?.chapterId).toBe('ch1')
  // Apart from its text and `assetNotice`, the row equals the one for a single chapter, id and
  // timestamp included. The line therefore changes in place when the second chapter follows 20
  // seconds later.
  expect(tell(2)).toEqual({
    ...tell(1),
    content: '大纲 2 章已确认',
    assetNotice: expect.not.objectContaining({ chapterId: 'ch1' }),
  })
})

it('does not repeat a summary that the interviewer has already said', () => {
  const delivery = { deliveryId: 'd1', questionText: '？', storyId: 's1', stage: 'outline', assetRevisionId: 'v1' }
  // Stage, revision and both hashes match the review item, so no review row is added.
  const said = message('说过', 500, { creationReplyDelivery: { ...delivery, assetHash: 'h1', scriptHash: 's1' } })
  expect(collectChapterNotices([said], [], project)).toEqual([said])
})

it('keeps for the next visit what the server has, and nothing that is still on its way', () => {
  const voice = { voiceMessageId: 'v1', durationMs: 900, state: 'ready' as const, playback: 'playing' as const }
  // The welcome is dropped for its kind, `u-r1` because it has no seq, event id or voice, and
  // `ai-r2` because it is empty. A voice row needs no text.
  const rows = [
    message('welcome:1', 1, { kind: 'welcome' }),
    message('u-r1', 2, { role: 'user' }),
    message('u-r2', 3, { role: 'user', seq: 4 }),
    message('voice-v1', 4, { role: 'user', content: '', voice }),
    message('ai-r2', 5, { content: '' }),
  ]
  const kept = historyCacheMessages(rows)
  expect(kept.map(({ id }) => id)).toEqual(['u-r2', 'voice-v1'])
  expect(kept[1]?.voice).toEqual({ voiceMessageId: 'v1', durationMs: 900, state: 'ready' })
  expect(kept.every(isCachedChatMessage)).toBe(true)
  // A voice is accepted on a user's row alone, and a row without one needs text.
  expect(isCachedChatMessage({ ...kept[1], role: 'assistant' })).toBe(false)
  expect(isCachedChatMessage({ ...kept[0], content: '' })).toBe(false)
})
