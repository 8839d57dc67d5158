import { expect, it } from 'vitest'
import {
  createActSender,
  createLiveCommandClient,
  decodeLiveCommandReceipt,
  type LiveCommand,
  type LiveCommandResult,
} from './live-commands'

const command: LiveCommand = {
  premiereId: 'p 1',
  clientEventId: 'one',
  kind: 'flower',
  payload: { flowerType: 'fresh' },
}
/**
 * Its kind fits a flower only, so any other command that is sent gets a "decode" result from this
 * answer.
 */
const receipt = { eventId: 'event-1', kind: 'premiere.flower', sequence: 7 }

/**
 * A rejected promise from `answer` is thrown by the `await` within `request`, after the call is
 * recorded, just as a failed request would be.
 */
function openClient(answer: () => unknown = () => receipt) {
  const sent: { path: string; body: unknown }[] = []
  const client = createLiveCommandClient({
    async request(path, init) {
      sent.push({ path, body: init?.body })
      return { data: await answer(), status: 200, requestId: '', headers: { get: () => null } }
    },
  })
  return { ...client, sent }
}

it('sends an act and gives its place among all others', async () => {
  const { submitPremiereLiveCommand, sent } = openClient()
  expect(await submitPremiereLiveCommand(command)).toEqual({ ok: true, data: receipt })
  // The premiere's id is missing here because it travels in the path, with its space written as
  // %20.
  const body = '{"clientEventId":"one","kind":"flower","payload":{"flowerType":"fresh"}}'
  expect(sent).toEqual([{ path: '/api/v1/premieres/p%201/live-events', body }])
})

// Dominate messages are counted in code points: 60 film emojis pass although their `length` is
// 120. Comments are measured after trimming, so the spaces around 500 characters do no harm.
it.each([
  ['applause', {}, true],
  ['applause', { x: 1 }, false],
  ['dominate', { content: '  a  ' }, false],
  ['dominate', { content: 'a b' }, true],
  ['dominate', { content: '🎬'.repeat(60) }, true],
  ['dominate', { content: '🎬'.repeat(61) }, false],
  ['dominate', { content: '谢谢', to: 'all' }, false],
  ['comment', { content: ` ${'字'.repeat(500)} ` }, true],
  ['comment', { content: '字'.repeat(501) }, false],
  ['question', { content: '   ' }, false],
  ['flower', {}, false],
] as const)('lets "%s" with %j leave the phone: %s', async (kind, payload, isSent) => {
  const { submitPremiereLiveCommand, sent } = openClient()
  await submitPremiereLiveCommand({ ...command, kind, payload })
  // Looks at what was sent and not at the result, which is no success for a kind other than
  // "flower".
  expect(sent.length === 1).toBe(isSent)
})

it.each([{ premiereId: 'p1 ' }, { premiereId: 'p%41' }, { clientEventId: 'x'.repeat(129) }, { clientEventId: '' }])(
  'sends nothing under %j',
  async (wrong) => {
    const { submitPremiereLiveCommand, sent } = openClient()
    expect(await submitPremiereLiveCommand({ ...command, ...wrong })).toMatchObject({ ok: false, kind: 'invalid' })
    expect(sent).toEqual([])
  },
)

// A 403 alone is not enough for "admission-required"; the server's code must say so too.
it.each([
  [{ status: 403, serverCode: 'premiere_admission_required' }, 'admission-required', 403],
  [{ status: 403, serverCode: 'forbidden' }, 'network', 403],
  [new Error('offline'), 'network', undefined],
])('tells %j as "%s"', async (error, kind, status) => {
  const { submitPremiereLiveCommand } = openClient(() => Promise.reject(error))
  const result = await submitPremiereLiveCommand(command)
  expect(result).toMatchObject({ ok: false, kind })
  expect(!result.ok && result.status).toBe(status)
})

it.each([{ kind: 'premiere.applause' }, { sequence: 0 }, { eventId: 'a%41' }])('takes no receipt with %j', (wrong) =>
  expect(decodeLiveCommandReceipt({ ...receipt, ...wrong }, 'flower')).toBeNull(),
)

it('repeats under its first id only what may have arrived', async () => {
  const ids: string[] = []
  const fail = (status?: number): LiveCommandResult => ({ ok: false, kind: 'network', message: '', status })
  // Lost answer, 503, 422, success: the first two keep the id for the next attempt, while the 422
  // is a clear refusal, so the fourth attempt draws a new one.
  const answers: LiveCommandResult[] = [fail(), fail(503), fail(422), { ok: true, data: receipt }]
  const send = createActSender(async ({ clientEventId }) => {
    ids.push(clientEventId)
    return answers.shift() ?? fail()
  })
  for (let attempt = 0; attempt < 4; attempt += 1) await send(command)
  const [first, second, third, fourth] = ids
  expect([second, third]).toEqual([first, first])
  expect(fourth).not.toBe(first)

  ids.length = 0
  // Both start before either is answered, so they count as two acts, not as one and its
  // repetition.
  await Promise.all([send(command), send(command)])
  expect(new Set(ids).size).toBe(2)
})
