/*
 * Walks at random over three open pages, a profile, the fans and the incoming requests, while
 * calls get lost on the way. During the walk no list may show anybody twice. Afterwards the
 * remaining faults are used up, the profile is shown anew, and the pages are compared with what
 * the server holds. Rows that differ are tapped once more and must then agree. The seed decides
 * the choices of steps and pauses, though not how concurrent calls interleave.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { invalidateProfileCache } from '@/features/consume/content/public-profile'
import { messages } from '@/platform/messages/message-state'
import { neighbourhood } from '../../../../service/social/neighbourhood'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { openCreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useUserProfilePage } from '../profile/use-user-profile-page'
import { listIncomingFriendRequests } from './friend-request-lists'
import { listRelationships, type RelationshipItem } from './relationship-page'
import type { ShownRequest } from './sample-requests'
import { useIncomingRequests } from './use-incoming-requests'
import { useRelationshipCenter } from './use-relationship-center'

/**
 * Bounds the walk and also the calls that use up leftover faults. A step orders one fault at most,
 * so 40 calls are enough for 40 steps.
 */
const STEPS = 40
/** They never answer: the pages couldn't know of it. */
const userId = neighbourhood.find(({ bio }) => bio.includes('慢慢认识'))?.userId ?? ''

afterEach(() => {
  // The profile cache outlives a page, so it has to go too, or the next seed would start from the
  // relation that this one left.
  closePageSetups()
  invalidateProfileCache(userId)
  messages.hideToast()
})

async function openPages() {
  const phone = await openCreationPhone('talk', 'linwan')
  const profile = openPageSetup(useUserProfilePage, { userId })
  const fans = openPageSetup(useRelationshipCenter, { tab: 'fans' })
  const requests = openPageSetup(() => useIncomingRequests({ samples: [], failedText: '读不到' }))
  const pages = [profile, fans, requests]

  // Nothing runs on any page: the profile has no pending action or recovery, and neither list is
  // loading or has a row that is being asked for.
  const isIdle = (): boolean => {
    const { relationshipRecoveryBusy, followPending, friendPending } = profile.result.relation.value
    const isProfileBusy = relationshipRecoveryBusy || followPending || friendPending
    const lists = [fans.result, requests.result]
    return !isProfileBusy && lists.every(({ view, asking }) => !view.value.loading && asking.value.length === 0)
  }
  // `settle` polls this condition, as steps may have been started without anybody waiting for
  // them.
  return { phone, profile, fans, requests, pages, settle: () => vi.waitFor(() => expect(isIdle()).toBe(true)) }
}
type Pages = Awaited<ReturnType<typeof openPages>>

/** What somebody may do next. */
function createSteps({ phone, profile, fans, requests }: Pages, { pick }: ReturnType<typeof createChance>) {
  // An empty list gives no row, and then the step does nothing.
  const withRow = <Row>(rows: readonly Row[], act: (row: Row) => unknown) => {
    const row = pick(rows)
    if (row) void act(row)
  }
  // Taps stay among the first five, so the same rows are hit again and again, also while an
  // earlier call for them is still running.
  const waiting = () => requests.result.view.value.items.slice(0, 5)
  const comeBack = (page: { hide(): unknown; show(): unknown }): void => {
    page.hide()
    page.show()
  }
  // Loses the next call under /api/v1/, whichever page sends it. 'drop-request' loses it on the
  // way there, 'drop-answer' after the server has acted.
  const lose = (does: string) => phone.call('/dev/faults', { path: '/api/v1/*', does, times: 1 })
  // The lost answer stands here twice, which gives it two entries in the draw against one for the
  // lost request.
  return [
    () => lose('drop-request'),
    () => lose('drop-answer'),
    () => lose('drop-answer'),
    () => profile.result.follow(),
    () => profile.result.befriend(),
    () => profile.result.confirmRemoval(),
    () => profile.result.recheck(),
    () => comeBack(profile),
    () => withRow(othersIn(fans.result.view.value.items).slice(0, 8), fans.result.act),
    () => fans.result.loadMore(),
    () => fans.result.retry(),
    () => comeBack(fans),
    () => withRow(waiting(), requests.result.accept),
    () => withRow(waiting(), requests.result.reject),
    () => requests.result.ways.loadMore(),
    () => comeBack(requests),
  ]
}

/** The list isn't told what happens on the profile. */
const othersIn = (people: readonly RelationshipItem[]) => people.filter((one) => one.userId !== userId)

/**
 * The number of surplus entries: for a, a, b it is 3 - 2 = 1.
 */
const twice = (keys: readonly (string | undefined)[]): number => keys.length - new Set(keys).size

it.each(seedsOr([2, 4]))('ends at what the server holds, whatever was tapped and lost: seed %i', async (seed) => {
  const pages = await openPages()
  const { phone, profile, fans, requests, settle } = pages
  const chance = createChance(seed)
  await settle()
  const steps = createSteps(pages, chance)
  for (let step = 0; step < STEPS; step += 1) {
    const act = chance.pick(steps)
    const ended = Promise.resolve(act?.())
    // Waiting only half of the time lets the next step overlap with this one.
    if (chance.isIn(0.5)) await ended
    if (chance.isIn(0.2)) await settle()
    const [people, waiting] = [fans.result.view.value.items, requests.result.view.value.items]
    // Checked after each step and not just at the end, since a later refresh could hide a doubled
    // row.
    expect([twice(people.map((one) => one.userId)), twice(waiting.map((one) => one.requestId))]).toEqual([0, 0])
  }
  await settle()
  // Until everything that was ordered to get lost is.
  for (let call = 0; call < STEPS; call += 1) await phone.call('/api/v1/auth/me').catch(() => undefined)
  // Leaving and coming back makes the profile look at the server again, now that no call gets
  // lost. Its buttons must be unlocked before the flags are compared.
  profile.hide()
  profile.show()
  await vi.waitFor(() => expect(profile.result.relation.value.relationshipLocked).toBe(false))

  const { viewerRelationship: known } = await phone.call(`/api/v1/profiles/${userId}`)
  const { followed, friendRequested, isFriend } = profile.result.relation.value
  // Only these three flags are compared. They are copied out of the server's answer by name,
  // because the page calls them differently.
  expect({ following: followed, outgoingPending: friendRequested, friend: isFriend }).toMatchObject(
    Object.fromEntries(['following', 'outgoingPending', 'friend'].map((flag) => [flag, (known as never)[flag]])),
  )

  // After an unknown outcome people try again.
  const { items: all } = await listRelationships({ tab: 'fans', page: 1, pageSize: 100 })
  // A row is right if the server lists the same person with the same action. One that the server
  // no longer lists counts as wrong too.
  const isAsTold = (row: RelationshipItem) => all.some((one) => one.userId === row.userId && one.action === row.action)
  const { items: open } = await listIncomingFriendRequests({ page: 1, pageSize: 100 })
  const isOpen = (row: ShownRequest) => open.some(({ requestId }) => requestId === row.requestId)
  // Functions and not values, because the lists are judged once before the repeated taps and once
  // after them.
  const wrongFans = () => othersIn(fans.result.view.value.items).filter((row) => !isAsTold(row))
  const wrongRequests = () => requests.result.view.value.items.filter((row) => !isOpen(row))
  // A row may be out of date because its answer was lost. One more tap has to bring it in line,
  // whether the server acts now or says that it was done before.
  for (const row of wrongFans()) fans.result.act(row)
  for (const row of wrongRequests()) void requests.result.accept(row)
  await settle()
  expect([wrongFans(), wrongRequests()]).toEqual([[], []])

  // The pages are hidden while the account changes, and must have dropped the rows of the first
  // person without being shown again.
  for (const page of pages.pages) page.hide()
  await phone.signInAs('suye')
  expect([fans.result.view.value.items, requests.result.view.value.items]).toEqual([[], []])
  phone.close()
})
