/*
 * Runs a table of handoff states through `describeHandoff` and `handoffLabel` and compares the
 * Chinese words that come out. `roomOf` builds a bare room from a state and some flags, with
 * nothing of the real handoff behind it, so the rows need neither server nor page.
 */
import { expect, it } from 'vitest'
import { shallowRef } from 'vue'
import type { M2Handoff } from '../../chat/interview/m2-handoff'
import type { M2HandoffRoom } from '../../chat/interview/use-m2-handoff'
import { describeHandoff, handoffLabel } from './interview-end-view'

type Flags = Partial<Record<'busy' | 'checking' | 'readFailed' | 'timedOut' | 'confirmationPending', boolean>>

/**
 * The cast hides that this room has only the refs and `state`; a view function that called a
 * method such as `refresh` would fail here at run time, not in the type check.
 */
function roomOf(state: M2Handoff | null, flags: Flags): M2HandoffRoom {
  const { busy, checking, readFailed, timedOut, confirmationPending } = flags
  const refs = Object.entries({ busy, checking, readFailed, timedOut, confirmationPending })
  // A flag that a row leaves out arrives here as `undefined`, and the default turns it into
  // `false`. So `{ timedOut: true }` yields five refs, four of them false.
  const values = refs.map(([name, value = false]) => [name, shallowRef(value)])
  return { ...Object.fromEntries(values), state: shallowRef(state) } as M2HandoffRoom
}

// The columns are state, flags, waiting label, line and button labels. The notices `queued` and
// `organizer_timeout` are there to show that codes without Chinese give way to the fallback
// sentence, while `素材太少了` is passed on.
it.each<[M2Handoff | null, Flags, string, string, string[]]>([
  [{ status: 'interview' }, {}, '', '', []],
  [{ status: 'preparing', notice: 'queued' }, {}, '正在整理采访素材', '', []],
  [{ status: 'preparing' }, { timedOut: true }, '正在整理采访素材', '', ['查看整理进度']],
  [{ status: 'ready_to_start' }, {}, '', '采访素材已整理好，回复“开始整理故事”就可以继续。', []],
  [{ status: 'failed', notice: '素材太少了' }, {}, '', '素材太少了', ['重试整理']],
  [{ status: 'failed', notice: 'organizer_timeout' }, {}, '', '整理进度暂未完成，已经讲过的内容已保留。', ['重试整理']],
  [null, { readFailed: true }, '', '', ['查看整理进度']],
])('tells how an interview in %o stands, without a word for engineers', (state, flags, label, line, actions) => {
  const handoff = roomOf(state, flags)
  const view = describeHandoff({ handoff, isLong: false, isTalking: false })
  expect([handoffLabel(handoff, false), view.line]).toEqual([label, line])
  expect(view.actions.map((action) => action.label)).toEqual(actions)
})
