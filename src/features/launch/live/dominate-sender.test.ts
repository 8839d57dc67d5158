/*
 * These tests check when the sender of an author's message treats it as sent, refused or of
 * unknown outcome, and what it keeps in each case. `openSender` feeds it prepared answers in order
 * and records the commands it issues. A message of unknown outcome is held for its scope and sent
 * again under the same `clientEventId`, so a new text has to wait until the old one is settled.
 */
import { expect, it } from 'vitest'
import { createDominateMessageSender } from './dominate-sender'
import type { LiveCommand, LiveCommandResult } from './live-commands'

const scope = { account: 'heqingshan', premiereId: 'p1' }
const sent: LiveCommandResult = { ok: true, data: { eventId: 'e', kind: 'premiere.dominate', sequence: 1 } }
/**
 * No status stands for a request that got no answer.
 */
const fail = (status?: number): LiveCommandResult => ({ ok: false, kind: 'network', message: '', status })

function openSender(...answers: (LiveCommandResult | Promise<LiveCommandResult>)[]) {
  const commands: LiveCommand[] = []
  const session = { isCurrent: true }
  const sender = createDominateMessageSender(async (command) => {
    commands.push(command)
    // When the answers run out, the call itself fails.
    return answers.shift() ?? Promise.reject(new Error('no client'))
  })
  const send = (content: string, isWanted = true) =>
    sender.send({ scope, content, isSessionCurrent: () => session.isCurrent, isStillWanted: () => isWanted })
  return { sender, send, commands, session }
}

it('repeats a message of unknown outcome word for word, until it is confirmed', async () => {
  const { sender, send, commands } = openSender(fail(500), fail(403), sent, sent)
  expect(await send('谢谢大家')).toBe('unconfirmed')
  expect(sender.read(scope)).toMatchObject({ content: '谢谢大家', sending: false, awaitingConfirmation: true })
  // The new words are not sent: this call repeats the kept message, and even a 403 leaves its
  // outcome open.
  expect(await send('另一句')).toBe('unconfirmed')
  expect(await send('另一句')).toBe('sent')
  // All three attempts carry one id, by which they can be known as one message.
  expect(new Set(commands.map(({ clientEventId }) => clientEventId)).size).toBe(1)
  expect(commands.at(-1)?.payload).toEqual({ content: '谢谢大家' })
  await send('另一句')
  expect(commands.at(-1)?.payload).toEqual({ content: '另一句' })
})

it('lets go of a message that is refused after its first answer was lost', async () => {
  const { send, commands } = openSender(fail(500), fail(422), sent)
  // The sends run one after another. The second repeats the first text, and its 422 settles the
  // matter, so the third is free to carry new words.
  expect([await send('谢谢大家'), await send('谢谢大家'), await send('另一句')]).toEqual([
    'unconfirmed',
    'rejected',
    'sent',
  ])
  expect(commands.at(-1)?.payload).toEqual({ content: '另一句' })
})

// The last column says whether the message is kept. A 422 is a clear refusal, while 429, 408 or no
// status leave the outcome open.
it.each([
  [fail(422), 'rejected', false],
  [{ ok: false, kind: 'admission-required', message: '', status: 403 }, 'rejected', false],
  [fail(429), 'unconfirmed', true],
  [fail(408), 'unconfirmed', true],
  [fail(), 'unconfirmed', true],
  [{ ok: false, kind: 'invalid', message: '' }, 'rejected', false],
] as const)('after %j a first message counts as %s', async (answer, outcome, isKept) => {
  const { sender, send } = openSender(answer)
  expect(await send('谢谢大家')).toBe(outcome)
  expect(sender.read(scope) !== undefined).toBe(isKept)
})

it('sends one at a time, and forgets what belongs to another session', async () => {
  let answer: (result: LiveCommandResult) => void = () => undefined
  // The test holds the answer back, so the first send is still under way during the second.
  const slow = new Promise<LiveCommandResult>((resolve) => (answer = resolve))
  const { sender, send, commands, session } = openSender(slow, fail(500))
  const first = send('谢谢大家')
  expect(await send('谢谢大家')).toBe('ignored')
  expect(commands).toHaveLength(1)
  // After this the late success belongs to nothing that is kept, so the first send counts as
  // ignored.
  sender.clear()
  answer(sent)
  expect(await first).toBe('ignored')

  await send('谢谢大家')
  // A session that is no longer current hides its kept message and takes no new one.
  session.isCurrent = false
  expect(sender.read(scope)).toBeUndefined()
  expect(await send('谢谢大家')).toBe('ignored')
})

it('keeps a message that arrived after its page had gone', async () => {
  const { sender, send } = openSender(sent)
  // The server has accepted the message, but with nobody there to be told it stays as unconfirmed.
  expect(await send('谢谢大家', false)).toBe('unconfirmed')
  expect(sender.read(scope)?.awaitingConfirmation).toBe(true)
})
