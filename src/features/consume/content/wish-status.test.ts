/*
 * Checks the two pure halves of the wish status, the reading of errors and the decoding of
 * replies, without any request.
 */
import { expect, it } from 'vitest'
import { decodeWishStatus, wishErrorResult } from './wish-status'

// The first row passes only if the server's code is matched in lower case, since "conflict" fits
// no refusal. "timeout" fits none either and gets the fallback.
it.each<[object, object]>([
  [{ serverCode: 'WISH_CLOSED_BY_ADAPTATION', code: 'conflict' }, { message: '该故事已拍成剧，许愿入口已关闭' }],
  [{ code: 'unauthorized' }, { kind: 'forbidden', retryable: false }],
  [{ serverCode: 'release_not_found' }, { kind: 'not-found' }],
  [{ code: 'timeout' }, { kind: 'unknown', message: '结果未知', retryable: true }],
])('tells what %j means for a wish', (error, result) => {
  expect(wishErrorResult(error, '结果未知')).toMatchObject(result)
})

it.each([{ wishCount: -1 }, { wished: 'true' }, { releaseId: ' ' }])('believes no wish with %j', (changes) => {
  const status = { releaseId: ' r1 ', wished: true, wishCount: 7 }
  expect(decodeWishStatus(status)).toEqual({ ok: true, data: { ...status, releaseId: 'r1' } })
  expect(decodeWishStatus({ ...status, ...changes })).toMatchObject({ ok: false, kind: 'unknown', retryable: true })
})
