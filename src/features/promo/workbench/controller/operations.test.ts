/*
 * Drives the workbench through its public methods, with canned answers per endpoint and a phone
 * object in the place of storage. Opening a second workbench with the same phone plays a restart
 * of the app. The tests look above all at what was sent, which operation is still pending and how
 * a call was refused.
 */
import { expect, it, vi } from 'vitest'
import { digest } from '../records/test-records'
import { assetUse, completedUse, createPhone, openWorkbench, operationReply, refusalError } from './test-workbench'

const draw = { operation_key: 'draw', requirement_id: 'umbrella', description: '一把旧伞' }
const use = { operation_key: 'use', view_ref: 'view-1', view_digest: digest('c') }

it('sends nothing that it could not write down, and one thing at a time', async () => {
  const phone = { ...createPhone(), isFull: true }
  const { workbench, sentTo } = openWorkbench({ generate: () => operationReply() }, phone)
  await expect(workbench.generate(draw)).rejects.toThrow('无法保存恢复信息，请检查本机存储后重试')
  // The note is written before the request, so a full phone means that nothing was sent.
  expect(sentTo('generate')).toEqual([])
  phone.isFull = false
  // Not awaited yet: it holds the journal's section, so recover is turned away at once instead of
  // waiting.
  const drawing = workbench.generate(draw)
  await expect(workbench.recover()).rejects.toThrow('请等待当前操作完成')
  expect((await drawing).state).toBe('running')
  expect(workbench.pending()).toBeNull()
})

it('sends nobody away because of something that was given up', async () => {
  // The promise below replaces this function as soon as it is made, so the empty one is never
  // called.
  let answer = (_operation: object): void => {}
  const slow = new Promise((resolve) => (answer = resolve))
  const { workbench, sentTo } = openWorkbench({ generation: () => slow, generate: () => operationReply() })
  let isOpen = true
  const former = workbench.retryGeneration(operationReply() as never, () => isOpen)
  await expect(workbench.generate(draw)).rejects.toThrow('请等待当前操作完成')
  // Nobody wants the first call any more, so the second waits for its end rather than failing. It
  // goes out only after the slow answer has let the first one finish.
  isOpen = false
  const drawing = workbench.generate(draw)
  answer(operationReply())
  await former
  expect([(await drawing).state, sentTo('generate')]).toEqual(['running', [draw]])
})

it('draws a picture once, though the answer was lost and the app started anew', async () => {
  // No answers are given, so the request fails like a lost connection. The note stays, and a
  // picture under another key is refused as pending.
  const first = openWorkbench()
  await expect(first.workbench.generate(draw)).rejects.toThrow('Network request failed')
  await expect(first.workbench.generate({ ...draw, operation_key: 'other' })).rejects.toMatchObject({ kind: 'pending' })
  // The new workbench finds the note on the same phone, asks for the operation and gets it, so no
  // second generate is sent.
  const { workbench, sentTo } = openWorkbench({ generation: () => operationReply() }, first.phone)
  expect(await workbench.recover(false, () => true)).toMatchObject({ operation_key: 'draw' })
  expect([workbench.pending(), sentTo('generate')]).toEqual([null, []])
})

it('sends a lost picture again only for a screen that still waits, and gives it up when it is refused', async () => {
  const { phone } = await lose()
  const answers = {
    generation: refusalError(404, 'promo_workbench_not_found'),
    generate: refusalError(422, 'too_rude'),
  }
  const { workbench, sentTo } = openWorkbench(answers, phone)
  // Called without arguments, recover only looks: the 404 comes through and the note stays. With a
  // second argument that says true it sends draw again, and the 422 clears the note.
  await expect(workbench.recover()).rejects.toMatchObject({ status: 404 })
  expect(workbench.pending()).toMatchObject({ command: draw })
  await expect(workbench.recover(false, () => true)).rejects.toMatchObject({ status: 422 })
  expect([sentTo('generate'), workbench.pending()]).toEqual([[draw], null])

  async function lose() {
    const opened = openWorkbench()
    await opened.workbench.generate(draw).catch(() => undefined)
    return opened
  }
})

// Each row gives the action, its command and the key that must still be pending at the end. The
// picture was refused from the start, so nothing is left of it; the choice had been answered under
// the key canonical, so choose stays.
it.each([
  ['a picture', 'generate', draw, null],
  [
    'a choice that the server knows',
    'select',
    { operation_key: 'choose', prepared_ref: 'p', package_digest: digest('a') },
    'choose',
  ],
] as const)('forgets %s that was never admitted, if it is one', async (_, action, command, pendingKey) => {
  const answers: Record<string, unknown> = {
    select: { operation_key: 'canonical', state: 'pending' },
    generate: refusalError(409, 'promo_workbench_not_admitted'),
  }
  const { workbench } = openWorkbench(answers)
  await workbench[action](command).catch(() => undefined)
  // Changed after the first call, so that the choice was once answered as pending and is now
  // denied.
  Object.assign(answers, { select: refusalError(409, 'promo_workbench_not_admitted'), selection: refusalError(404) })
  // The error is swallowed, as only what stays pending counts here.
  await workbench.recover(false, () => true).catch(() => undefined)
  expect(workbench.pending()?.command.operation_key ?? null).toBe(pendingKey)
})

// The columns are the status of the refusal, what a look at the operation finds, and the key left
// pending. A 422 for an unknown picture clears it, while a 409 keeps it, and so does a 422 when
// the server has the picture.
it.each([
  ['at once when its words are refused', 422, refusalError(404, 'promo_workbench_not_found'), null],
  ['only after a second look when something has changed', 409, refusalError(404, 'promo_workbench_not_found'), 'draw'],
  ['never while the server has it', 422, operationReply(), 'draw'],
])('lets go of a picture %s', async (_, status, known, pendingKey) => {
  const { workbench } = openWorkbench({ generate: refusalError(status), generation: known })
  await expect(workbench.generate(draw)).rejects.toMatchObject({ status })
  expect(workbench.pending()?.command.operation_key ?? null).toBe(pendingKey)
})

it('resumes a halted picture by itself, once', async () => {
  const halted = operationReply({
    state: 'blocked',
    run: { id: 'run', revision: 2, state: 'blocked', issue_code: 'image_provider_failed' },
  })
  const answers = {
    generation: () => halted,
    resume: () => operationReply({ run: { id: 'run', revision: 3, state: 'running' } }),
  }
  const { workbench, sentTo } = openWorkbench(answers)
  // Without a second argument nobody is known to be waiting, and the call gives null.
  expect(await workbench.retryGeneration(halted as never)).toBeNull()
  // The screen is left while the picture is looked at.
  const stillThere = vi.fn().mockReturnValue(false).mockReturnValueOnce(true)
  // The callback says true once and false from then on, so the picture comes back still blocked.
  expect(await workbench.retryGeneration(halted as never, stillThere)).toMatchObject({ state: 'blocked' })
  expect(await workbench.retryGeneration(halted as never, () => true)).toMatchObject({ state: 'running' })
  // Three calls, but one resume: only the last sent it, with revision 2 of the halted run.
  expect(sentTo('resume')).toEqual([{ operation_key: 'draw', resume_key: 'key-1', expected_run_revision: 2 }])
})

it('follows a use to its end, and tells of every news of it once', async () => {
  // The server answers under a key of its own, canonical. The journal keeps it beside the pending
  // command, so that later answers under that key still count as being about this use.
  const answers: Record<string, unknown> = { confirmUse: assetUse({ operation_key: 'canonical' }) }
  const { workbench, phone } = openWorkbench(answers)
  const heard = vi.fn()
  workbench.subscribeUse(heard)
  expect(await workbench.confirmUse(use)).toMatchObject({ state: 'pending' })
  expect(workbench.pending()).toMatchObject({ canonicalKey: 'canonical' })
  // The same state as before, so the query brings no news and heard stays at one call.
  answers.use = assetUse({ operation_key: 'canonical' })
  await workbench.queryConfirmation()
  expect(heard).toHaveBeenCalledTimes(1)
  answers.use = completedUse({ operation_key: 'canonical' })
  // Knows of the use only through the phone, yet reads it to its end, clears the note and keeps
  // the completed confirmation.
  const restarted = openWorkbench(answers, phone).workbench
  expect(await restarted.readPendingUse()).toMatchObject({ state: 'completed' })
  expect([restarted.pending(), restarted.confirmationSnapshot()?.state]).toEqual([null, 'completed'])
})

it('takes up a handoff that another visit began, and no other in its place', async () => {
  const handoff = {
    operation_key: 'hand',
    pin_ref: 'pin',
    expected_handoff_revision: 1,
    selection_operations: ['a', 'b'],
  }
  const answers = {
    selection: { operation_key: 'hand', state: 'pending', pin_ref: 'pin' },
    recoverSelection: { operation_key: 'hand', state: 'ready', pin_ref: 'pin' },
  }
  const { workbench } = openWorkbench(answers)
  // The first handoff is taken, and one under another key is turned down with false. The same key
  // with its selections in another order throws, so the order counts as part of the command.
  expect(workbench.adoptHandoffRecovery(handoff)).toBe(true)
  expect(workbench.adoptHandoffRecovery({ ...handoff, operation_key: 'other' })).toBe(false)
  expect(() => workbench.adoptHandoffRecovery({ ...handoff, selection_operations: ['b', 'a'] })).toThrow('请重新读取')
  expect(await workbench.recover()).toMatchObject({ state: 'ready' })
  expect(workbench.pending()).toBeNull()
  // It stays the same handoff, however often somebody asks for it.
  await workbench.queryConfirmation()
  expect(workbench.confirmationSnapshot()).toMatchObject({ action: 'handoff', kind: 'publish' })
})

it('locks what changes something when the notes on the phone are unreadable, and closes for good', async () => {
  // Notes of another production can't be restored, and that bars what runs in the journal's
  // section. Reading a generation still works, until dispose closes the journal.
  const phone = { ...createPhone(), record: { version: 1, productionId: 'another', pending: null } }
  const { workbench } = openWorkbench({ generation: () => operationReply() }, phone)
  await expect(workbench.generate(draw)).rejects.toThrow('操作恢复信息不可用')
  expect(await workbench.generation('draw')).toMatchObject({ state: 'running' })
  workbench.dispose()
  await expect(workbench.generation('draw')).rejects.toMatchObject({ message: '当前制作已关闭', kind: 'forbidden' })
})
