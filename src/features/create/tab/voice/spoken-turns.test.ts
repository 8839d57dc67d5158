/*
 * Follows one message whose outcome is in doubt, and checks that the question about it is hidden
 * exactly while its sending is under way.
 */
import { expect, it } from 'vitest'
import { createSpokenTurns } from './spoken-turns'

it('asks nobody to look after a message before its sending has ended', async () => {
  const { show, addRows, followSending } = createSpokenTurns()
  const bubble = { voiceMessageId: 'v', durationMs: 1000, state: 'sending', recoveryPending: true } as const
  show([{ clientRequestId: 'r', stage: 'delivering', bubble }])
  const isInDoubt = (): boolean | undefined => addRows([])[0]?.voice?.recoveryPending
  expect(isInDoubt()).toBe(true)
  let lose = (_error: Error): void => undefined
  // Not awaited yet: `followSending` notes the name before its first await, so the very next line
  // already sees the effect.
  const sending = followSending('r', new Promise<void>((_resolve, reject) => (lose = reject)))
  expect(isInDoubt()).toBe(false)
  lose(new Error('offline'))
  await expect(sending).rejects.toThrow('offline')
  expect(isInDoubt()).toBe(true)
})
