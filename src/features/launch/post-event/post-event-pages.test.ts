/*
 * Runs the poster and report setups against a fake server that answers from `revision` and
 * `isAuthor`. Both are read at each request, so a test publishes a new revision or takes away the
 * right to the report by assigning them. `app.sent` holds the requests, which proves both that
 * something was loaded again and that nothing was asked at all.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, signOut, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { usePremierePosterPage } from './use-premiere-poster-page'
import { usePremiereReportPage } from './use-premiere-report-page'

/**
 * Has to be the asset path of this very premiere: the poster schema refuses the path of another
 * one.
 */
const ASSET = '/api/v1/premieres/rain/poster/asset'
/**
 * What the schemas of poster and report both require. `publishAt` only has to be a filled text, so
 * `now` will do.
 */
const publication = { premiereId: 'rain', publishAt: 'now', serverConfirmed: true }
let app: AccountApp
let revision: number
let isAuthor: boolean

beforeEach(() => {
  vi.useFakeTimers()
  ;[revision, isAuthor] = [1, true]
  // Zero is the lowest rate allowed. It must come through as a number and not be taken for a
  // missing one.
  const metrics = { checkInRate: 0, gifts: 2, seatDistribution: {} }
  app = openAccountApp({
    '/api/v1/premieres/rain/poster': () => ({
      data: { ...publication, revision, mediaId: 'm', assetUrl: ASSET, recipientRole: 'creator' },
    }),
    [ASSET]: () => ({ data: 'a picture' }),
    '/api/v1/premieres/rain/report': () =>
      isAuthor
        ? { data: { ...publication, revision, dramaTitle: '伞下', metrics } }
        : { status: 403, error: 'forbidden' },
  })
  signIn('linwan')
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
})

function signIn(person: string): void {
  signInAs(person)
  getAccountState().login(person)
}
/**
 * The poster and its picture have different paths, so they are counted apart.
 */
const timesAsked = (path: string): number => app.sent.filter((request) => request.path === path).length

it('loads the picture once, keeps it while another app is open, and replaces it with a new one', async () => {
  const { result: page, hide, show } = openPageSetup(usePremierePosterPage, { premiereId: 'rain' })
  await vi.advanceTimersByTimeAsync(100)
  const first = page.source.value
  expect([first !== '', page.isCreator.value]).toEqual([true, true])
  hide()
  // The page is hidden for these 90 s and must not ask again.
  await vi.advanceTimersByTimeAsync(90_000)
  expect(timesAsked('/api/v1/premieres/rain/poster')).toBe(1)
  show()
  await vi.advanceTimersByTimeAsync(31_000)
  // The revision is unchanged, so the picture is neither fetched again nor given a new source.
  expect([page.source.value, timesAsked(ASSET)]).toEqual([first, 1])
  revision = 2
  // Relies on the page asking for the poster again within 31 s while it is shown. Only the new
  // revision leads to a second picture.
  await vi.advanceTimersByTimeAsync(31_000)
  expect([page.source.value === first, timesAsked(ASSET)]).toEqual([false, 2])
})

it('takes the poster away with whoever signs out, and reads it again when asked', async () => {
  const { result: page } = openPageSetup(usePremierePosterPage, { premiereId: 'rain' })
  await vi.advanceTimersByTimeAsync(100)
  signOut()
  // No time passes between signing out and this check: the poster has to go at once, not with the
  // next answer.
  expect([page.poster.value, page.source.value, page.message.value]).toEqual([null, '', '纪念海报需要重新读取'])
  signIn('chenmo')
  page.retry()
  await vi.advanceTimersByTimeAsync(100)
  expect(page.source.value).not.toBe('')
})

it('shows an author their report, also when nobody came, and nothing of it to the next person', async () => {
  const { result: page } = openPageSetup(usePremiereReportPage, { premiereId: 'rain' })
  await vi.advanceTimersByTimeAsync(100)
  expect(page.report.value).toMatchObject({ checkInRate: 0, gifts: 2 })
  // Set before the other person signs in, so that their first request is already refused.
  isAuthor = false
  getConsumerSession().clearSession()
  signIn('chenmo')
  // The former report is gone before the refusal arrives; the message for it comes only after time
  // has passed.
  expect(page.report.value).toBeNull()
  await vi.advanceTimersByTimeAsync(100)
  expect(page.message.value).toBe('首映数据报告仅对主创或管理员开放')
})

it('asks nothing without a premiere, nor for a preview', async () => {
  const { result: empty } = openPageSetup(usePremierePosterPage)
  const seed = { premiereId: 'rain', visualSeed: '1', visualFixture: 'confirmed' }
  const { result: preview } = openPageSetup(usePremiereReportPage, seed)
  await vi.advanceTimersByTimeAsync(60_000)
  expect([empty.message.value, preview.message.value]).toEqual(['纪念海报正在准备中，请稍后查看', '预览示例'])
  // The number belongs to the preview itself, as not a single request was sent.
  expect([preview.report.value?.peakOnline, app.sent]).toEqual([412, []])
})
