/*
 * Checks how refusals become reasons and messages, and how a recording goes through quote and
 * recognition. The first test feeds replies straight to the parser; the others send requests to a
 * test server that can be told to refuse or to lose an answer. `sent` lists the requests in order,
 * which shows where a try has stopped.
 */
import { expect, it, vi } from 'vitest'
import { openVoicePhone, recordTone } from '../../../../../../tests/support/voice-phone'
import { parseVoiceRecognizePayload, recognizeVoiceFile } from './recognize-voice'

// Rows without a fourth value accept any message. `constructor` is no known code, so the message
// for status 500 has to appear.
it.each<[number, object, string, string?]>([
  [401, {}, 'unauthorized'],
  [422, { code: 'insufficient_available' }, 'points-insufficient'],
  [400, { message: 'Error opening input: 1' }, 'format'],
  [500, { code: 'voice_recognize_too_large' }, 'failed', '录音文件过大，请分段录音'],
  [500, { code: 'constructor' }, 'failed', '语音识别服务暂不可用，请稍后重试'],
  [504, {}, 'failed', '语音识别超时，请稍后重试'],
  [429, {}, 'failed', '语音请求过于频繁，请稍后重试'],
  [409, {}, 'failed', '语音请求被拒绝，请稍后重试'],
])('reads a refusal with %i and %j as %s', (status, error, reason, message = expect.any(String)) => {
  expect(parseVoiceRecognizePayload(status, JSON.stringify({ error }))).toEqual({ ok: false, reason, message })
})

it('understands a recording, and says when there was nothing to hear', async () => {
  const { files, sent, call } = await openVoicePhone()
  files.set('/take.M4A', recordTone(5))
  expect(await recognizeVoiceFile('/take.M4A')).toMatchObject({
    ok: true,
    text: expect.stringContaining('外婆'),
    duration: 5,
  })
  expect(sent.slice(-2)).toEqual(['POST /api/v1/voice/quote', 'POST /api/v1/voice/recognize'])
  files.set('/silence.wav', recordTone(5, 0))
  expect(await recognizeVoiceFile('/silence.wav')).toMatchObject({ reason: 'empty' })
  await call('POST', '/dev/faults', { path: '/api/v1/voice/quote', does: 'refuse', status: 503, times: 1 })
  expect(await recognizeVoiceFile('/take.M4A')).toMatchObject({ reason: 'failed' })
  // A refused quote ends the try: no recognition request follows it.
  expect(sent.at(-1)).toBe('POST /api/v1/voice/quote')
})

it('renews a token that has run out, once, and bills a recording once', async () => {
  const { files, sent, call } = await openVoicePhone()
  files.set('/take.wav', recordTone(5))
  const keys: Array<string | null> = []
  // Taken before the stub is installed, so that the stub can pass requests on without calling
  // itself.
  const { fetch } = window
  vi.stubGlobal('fetch', (url: string, init: RequestInit) => {
    if (url.endsWith('/recognize')) keys.push(new Headers(init.headers).get('Idempotency-Key'))
    return fetch(url, init)
  })
  await call('POST', '/dev/access-tokens', { lifetimeSeconds: 900 })
  await call('POST', '/dev/faults', { path: '/api/v1/voice/recognize', does: 'drop-answer', times: 1 })
  expect(await recognizeVoiceFile('/take.wav')).toMatchObject({ message: '录音上传失败，请检查网络后重试' })
  expect(sent.filter((request) => request.includes('refresh'))).toHaveLength(2)
  expect(await recognizeVoiceFile('/take.wav')).toMatchObject({ ok: true })
  expect(await recognizeVoiceFile('/take.wav')).toMatchObject({ ok: true })
  // The lost answer leaves the key in place, so the next try repeats it. Success drops the key,
  // and the third try is a new one.
  expect(keys[0]).toBe(keys[1])
  expect(keys[2]).not.toBe(keys[1])
})
