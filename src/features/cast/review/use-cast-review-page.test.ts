/*
 * Runs the review page's setup against a faked server with one accepted invitation that still
 * waits for its author. The cases follow the page through hiding and showing, through closing and
 * reopening with a half-written reason, and through a change of the signed-in user. Each case
 * starts signed in as "author" with a new app, and all pages are closed before that app is.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useCastReviewPage } from './use-cast-review-page'

const FILM = '/api/v1/promo-videos/film/cast-invitations'
/**
 * Spread into both the record and the preview, so that the two name the same photo at the same
 * revisions.
 */
const revisions = { mediaId: 'photo', materialRevision: 1, reviewRevision: 1 }
const record = {
  invitationId: 'i1',
  roleId: '外婆',
  state: 'accepted',
  creatorReviewState: 'pending',
  authorizationVersion: 1,
  subjectId: 'guest',
  ...revisions,
}
/**
 * Expires five minutes after the tests load, so it is still valid while they run.
 */
const preview = {
  kind: 'image',
  mimeType: 'image/jpeg',
  url: 'https://media.tavlo.test/photo',
  ...revisions,
  expiresAt: new Date(Date.now() + 300_000).toISOString(),
}

let app: AccountApp
function enter(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}
beforeEach(() => {
  app = openAccountApp({
    [FILM]: () => ({ data: { items: [record] } }),
    [`${FILM}/i1/material-preview`]: () => ({ data: preview }),
  })
  enter('author')
})
afterEach(() => {
  closePageSetups()
  app.close()
})

/**
 * Stops at "preparing": the preview and its token are there, but nothing has called previewReady
 * yet.
 */
async function openReview() {
  const page = openPageSetup(useCastReviewPage, { assetId: 'film', inviteId: 'i1' })
  await vi.waitFor(() => expect(page.result.state.value.previewStatus).toBe('preparing'))
  return page
}

it('gives a photo up while the page is hidden, and asks for it again when it is back', async () => {
  const { result, hide, show } = await openReview()
  const first = result.state.value.preview?.token
  hide()
  expect(result.state.value).toMatchObject({ preview: null, item: { roleId: '外婆' } })
  show()
  await vi.waitFor(() => expect(result.state.value.previewStatus).toBe('preparing'))
  expect(result.state.value.preview?.token).not.toBe(first)
})

it('has the reason again that was being written, for this actor', async () => {
  const { result } = await openReview()
  result.reason.value = '照片太暗'
  closePageSetups()
  expect((await openReview()).result.reason.value).toBe('照片太暗')
  // Another invitation of the same user starts with an empty reason, because the kept text depends
  // on the invitation id.
  const other = openPageSetup(useCastReviewPage, { assetId: 'film', inviteId: 'i2' })
  expect(other.result.reason.value).toBe('')
})

it('shows nothing more once somebody else is signed in', async () => {
  const { result } = await openReview()
  enter('friend')
  const state = { item: null, preview: null, loading: false, message: '登录状态已变化，请返回重新进入。' }
  expect(result.state.value).toMatchObject(state)
  const asked = app.sent.length
  // The client is gone after the change of user, so this call must send no request and must leave
  // the message as it is.
  result.load()
  expect([app.sent.length, result.state.value.message]).toEqual([asked, state.message])
})
