/*
 * Checks how errors of doubtful shape become one short code.
 */
import { expect, it } from 'vitest'
import { videoErrorCodeOf } from './video-error-code'

// Status 403 outranks the code 4, but the 403 inside 14030 has digits around it. 41 characters are
// one too many.
it.each([
  [{ errMsg: 'status 403', errCode: 4 }, 'http_403'],
  [{ errMsg: 'took 14030 ms', errCode: 1004 }, 'video_error_1004'],
  [{ errCode: 'auth_expired' }, 'auth_expired'],
  [{ errCode: -1 }, 'video_error_-1'],
  [{ errCode: 'decode-lost' }, 'video_error_decode-lost'],
  [{ errCode: 'x'.repeat(41) }, 'video_error'],
  [{ errCode: Number.NaN }, 'video_error'],
  [undefined, 'video_error'],
])('reads the error %o as %s', (detail, code) => {
  expect(videoErrorCodeOf({ detail })).toBe(code)
})
