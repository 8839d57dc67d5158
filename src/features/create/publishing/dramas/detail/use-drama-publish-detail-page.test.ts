/*
 * Drives the drama detail page through publishing and taking down, with a fake server whose drama
 * is one shared variable. A handler may set that variable before it replies, so what the server
 * did and what the phone hears can differ on purpose. Tests start a change without awaiting it,
 * move fake time on, and compare the state shown and the toast. The cases differ in what goes
 * wrong: the answer, the request, the storage, the visit or the session.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  approvedDrama,
  publishedDrama,
  sampleOwnedDrama,
  samplePublication,
} from '../../../../../../tests/support/owned-drama'
import { openFeedApp, type FeedApp, type FeedReply } from '../../../../../../tests/support/home-page'
import { closePageSetups, openPageSetup } from '../../../../../../tests/support/page-setup'
import { messages } from '@/platform/messages/message-state'
import { storage } from '@/platform/storage'
import { noteDramaChange } from '../pending-drama-operation'
import { useDramaPublishDetailPage } from './use-drama-publish-detail-page'

const DRAMA = '/api/v1/dramas/d1'
const delisted = sampleOwnedDrama({
  publication: samplePublication('delisted', { revision: 7, delistKind: 'author' }),
  releaseMode: 'scheduled',
})

let app: FeedApp
let drama: object
beforeEach(() => {
  vi.useFakeTimers()
  app = openFeedApp()
  app.signIn('lin')
  drama = approvedDrama()
  // A function, so each read gets the drama as it is at that moment.
  app.server.answers[`GET ${DRAMA}`] = () => ({ data: drama })
  app.server.answers[`POST ${DRAMA}/home-preview-binding`] = () => ({ data: {} })
})
afterEach(() => {
  closePageSetups()
  app.close()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The async form lets promises settle between timers, which the replies depend on.
 */
const pass = (ms = 1000) => vi.advanceTimersByTimeAsync(ms)

async function open(query: Record<string, string> = { dramaId: 'd1' }) {
  const page = openPageSetup(useDramaPublishDetailPage, query)
  await pass()
  const { owned, changes } = page.result
  return {
    ...page,
    owned,
    changes,
    // The status the server gave, the lock by a saved note and the lock by a running change, in
    // this order.
    seen: () => [owned.drama.value?.publication?.workStatus, owned.isPending.value, changes.isPublishing.value],
    refresh: () => owned.load({ isForced: true }),
  }
}

/** The server does what it is asked, or not, and its answer is lost. */
function loseAnswer(path: string, effect: () => void = () => {}): void {
  // The effect comes before the 504, so the server may have published while the phone learns
  // nothing certain.
  app.server.answers[`POST ${path}`] = () => {
    effect()
    return { status: 504, error: 'gateway_timeout' }
  }
}

it('finds out that a drama was published although the answer was lost', async () => {
  loseAnswer(`${DRAMA}/release-mode`, () => (drama = publishedDrama()))
  const page = await open()
  void page.changes.publish(null)
  await pass(3000)
  expect(page.seen()).toEqual(['published', false, false])
})

it('shows how a drama is once its owner, who has left its editor, has handed it in', async () => {
  // Until `ended` resolves the server still gives the approved drama, so the page has to read once
  // more after it.
  const ended = pass(3000).then(() => void (drama = sampleOwnedDrama({ publication: samplePublication('reviewing') })))
  noteDramaChange('d1', { ended, isCurrent: () => true })
  const page = await open()
  await ended
  await pass()
  expect(page.seen()).toEqual(['reviewing', false, false])
})

it('knows its own publication again when the phone has sent it twice', async () => {
  // Stands for the second sending: the drama is published already, and the reply is a conflict.
  app.server.answers[`POST ${DRAMA}/release-mode`] = () => {
    drama = publishedDrama()
    return { status: 409, error: 'release_mode_locked' }
  }
  const page = await open()
  void page.changes.publish(null)
  await pass()
  expect([page.seen(), app.toast()]).toEqual([['published', false, false], '已正式发布'])
})

it('does not call a drama published that another phone has only scheduled', async () => {
  app.server.answers[`POST ${DRAMA}/release-mode`] = () => {
    drama = sampleOwnedDrama({ releaseMode: 'scheduled', publication: samplePublication('scheduled') })
    return { status: 409, error: 'release_mode_locked' }
  }
  const page = await open()
  void page.changes.publish(null)
  await pass()
  // The drama is scheduled but not online, so the conflict isn't taken for a success.
  expect([page.seen(), app.toast()]).toEqual([['scheduled', false, false], '已设置发布方式，不能再正式发布'])
})

it('shows what became of a publication during which its owner looked at another app', async () => {
  app.server.answers[`POST ${DRAMA}/release-mode`] = () => {
    drama = publishedDrama()
    return { data: { assetId: 'd1', releaseMode: 'scheduled', publishAt: null } }
  }
  const page = await open()
  void page.changes.publish(null)
  await pass(150)
  page.hide()
  page.show()
  await pass(3000)
  // Hiding ends the visit, which holds back the success toast; the state read on return has to
  // tell it.
  expect([page.seen(), app.toast()]).toEqual([['published', false, false], undefined])
})

it('locks the drama while nobody knows whether it was published, and not for good', async () => {
  loseAnswer(`${DRAMA}/release-mode`)
  const page = await open()
  void page.changes.publish(null)
  await pass(5000)
  // The running change is over, but the note still locks, since the server shows no publication.
  expect(page.seen()).toEqual(['approved', true, false])
  const posts = () => app.server.calls.filter(({ method }) => method === 'POST').length
  const sentBefore = posts()
  // Both must do nothing while the lock holds: no further POST and no page opened.
  void page.changes.publish(null)
  page.result.launch()
  await pass()
  expect([posts(), app.opened]).toEqual([sentBefore, []])

  // A newly opened page is locked too, as the note isn't kept in the page.
  const later = await open()
  expect(later.seen()).toEqual(['approved', true, false])
  void later.refresh()
  await pass()
  expect(later.seen()).toEqual(['approved', true, false])
  // A refresh right after opening hasn't freed it; after two more minutes one does, though the
  // drama is still just approved.
  await pass(120_000)
  void later.refresh()
  await pass()
  expect(later.seen()).toEqual(['approved', false, false])
})

it('frees the drama after a refusal, and says so, also when its owner was away', async () => {
  app.server.answers[`POST ${DRAMA}/release-mode`] = () => ({ status: 422, error: 'invalid_publish_at' })
  const page = await open()
  void page.changes.publish('2027-01-01T12:00:00.000Z')
  await pass(150)
  page.hide()
  await pass()
  page.show()
  await pass()
  // A definite refusal clears the note, and its message is shown even though the page was hidden
  // meanwhile.
  expect([page.seen(), app.toast()]).toEqual([['approved', false, false], '上架时间无效，请重新选择'])
})

it('tells an owner who has left the page that their drama is not published', async () => {
  app.server.answers[`POST ${DRAMA}/release-mode`] = () => ({ status: 422, error: 'invalid_publish_at' })
  const { owned, changes, close } = await open()
  const { title } = owned.drama.value ?? {}
  void changes.publish('2027-01-01T12:00:00.000Z')
  close()
  await pass()
  // Away from the page, the title says which drama is meant.
  expect(app.toast()).toBe(`《${title}》：上架时间无效，请重新选择`)
})

it('sends nothing that it can not note down', async () => {
  vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  const page = await open()
  void page.changes.publish(null)
  await pass()
  expect(app.toast()).toBe('暂不能确认发布状态，请稍后重试')
  expect(app.server.calls.filter(({ method }) => method === 'POST')).toEqual([])
})

const confirmed = { data: { releaseId: 'r1', lifecycle: 'delisted' } }
// Columns: the case, the drama the server holds afterwards, its reply, what the page then shows,
// and the toast. The second and third case get the same 502; the drama found afterwards makes the
// difference between done and still open.
it.each<[string, object, FeedReply, unknown[], string]>([
  ['it went well', delisted, confirmed, ['delisted', false, false], '已下架'],
  ['the answer was lost', delisted, { status: 502, error: 'gone' }, ['delisted', false, false], '已下架'],
  [
    'the request was lost',
    publishedDrama(),
    { status: 502, error: 'gone' },
    ['published', true, false],
    '操作暂未确认，请刷新视频详情后核对',
  ],
  [
    'it was refused',
    publishedDrama(),
    { status: 409, error: 'conflict' },
    ['published', false, false],
    '视频状态已变化，请刷新详情后重试',
  ],
])('takes a drama down and tells the truth when %s', async (_case, afterwards, reply, seen, toast) => {
  drama = publishedDrama()
  app.server.answers['POST /api/v1/releases/r1/delist'] = () => {
    drama = afterwards
    return reply
  }
  const page = await open()
  messages.setDrawn(true)
  void page.changes.delist()
  // The question is already up here, since delist reaches showModal without waiting for anything.
  messages.state.modals[0]?.answer('confirmed')
  messages.setDrawn(false)
  // A server that doesn't show it is asked again for a while.
  for (let passes = 0; !app.toast() && passes < 20; passes += 1) await pass(200)
  expect([page.seen(), app.toast()]).toEqual([seen, toast])
  void page.refresh()
  await pass()
  // One more refresh ends the lock also where the request was lost and the drama is still
  // published.
  expect(page.seen()[1]).toBe(false)
})

it('shows nothing of it to whoever signs in next, and does not lock it for them', async () => {
  loseAnswer(`${DRAMA}/release-mode`)
  const page = await open()
  void page.changes.publish(null)
  await pass(3000)
  app.signIn('ana')
  // Signing in as someone else empties the page at once, before any time has passed.
  expect(page.seen()).toEqual([undefined, false, false])
  page.hide()
  page.show()
  await pass()
  // The note belongs to the first person's scope, so the next one finds the drama free.
  expect(page.seen()).toEqual(['approved', false, false])
})

it('keeps showing a drama through a bad connection, but not to somebody who may not see it', async () => {
  // Five minutes ahead, so the preview doesn't run out while the test moves time on by seconds.
  const expiresAt = new Date(Date.now() + 300_000).toISOString()
  const sources = [{ protocol: 'mp4', url: 'https://media.test/1.mp4' }]
  app.server.answers[`GET ${DRAMA}/episodes/e1/preview`] = () => ({
    data: { assetId: 'd1', episodeId: 'e1', mediaId: 'm1', generation: 1, expiresAt, sources },
  })
  const page = await open()
  page.result.watchDrama()
  await pass()
  app.server.answers[`GET ${DRAMA}`] = () => ({ status: 500, error: 'boom' })
  void page.refresh()
  await pass()
  // A 500 leaves drama and preview standing; the 403 further down takes both away.
  expect([page.seen()[0], page.result.preview.descriptor.value?.episodeId]).toEqual(['approved', 'e1'])
  app.server.answers[`GET ${DRAMA}`] = () => ({ status: 403, error: 'forbidden' })
  void page.refresh()
  await pass()
  expect([page.seen()[0], page.owned.statusMessage.value]).toEqual([undefined, '视频资料暂不可用'])
  expect(page.result.preview.descriptor.value).toBeNull()
  expect((await open({})).owned.statusMessage.value).toBe('缺少视频标识')
})
