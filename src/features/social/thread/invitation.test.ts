/*
 * Shows single messages with invitation links as rows of the thread, and follows the button of
 * their card into the page it opens. `show` builds the row just as the thread does, with
 * `buildThreadRows`, and mounts it under a page of its own. The links come from the builders that
 * make real invitations, so writing and reading them are tested against each other.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h } from 'vue'
import { buildCastAcceptShareUrl } from '@/features/cast/share-invitation'
import {
  buildSignedInviteUrl,
  SUPPORT_INVITATION_PAGE,
  WATCH_INVITATION_PAGE,
} from '@/features/launch/tickets/signed-invite'
import { shareConnections } from '@/features/share/share-connections'
import { pageNavigator } from '@/platform/page-host/host'
import { providePage } from '@/platform/page-host/use-page'
import { openAccountApp, type AccountApp } from '../../../../tests/support/account-app'
import type { ThreadMessage } from '../inbox/inbox-records'
import ThreadMessageRow from './ThreadMessageRow.vue'
import { buildThreadRows } from './thread-rows'

const WORDS = '邀请你出演《外婆的红雨伞》的「孙女」'
/**
 * The secret and the role hold characters that mean something else in a query, so a missing or
 * doubled encoding shows up in the address that is opened.
 */
const link = buildCastAcceptShareUrl('invite-1', 'secret+/=', '孙女 一') ?? ''

let app: AccountApp
beforeEach(() => (app = openAccountApp()))
afterEach(() => app.close())

function show(text: string, userId = 'friend') {
  const message = { messageId: 'm', senderId: 'author', createdAt: '', kind: 'text', text } as ThreadMessage
  const [row] = buildThreadRows([message], userId)
  if (!row) throw new Error('there is no row')
  const props = { ...row, senderName: '林晚', isRedeeming: false }
  const page = { id: 1, route: '', fullPath: '', options: {}, isTabRoot: false, component: {}, entryNumber: 0 }
  vi.mocked(pageNavigator.stack).mockReturnValue([page])
  return mount(
    defineComponent(() => {
      // Provided by a parent, since what a component provides reaches those below it and not
      // itself.
      providePage(page)
      return () => h(ThreadMessageRow, props)
    }),
  )
}

// Words on both sides of a link are joined by a space; a link without any gets a general sentence.
it.each([
  [`${WORDS}\n${link}`, WORDS],
  [`${WORDS}${link}看看`, `${WORDS} 看看`],
  [`${link}&utm_id=a|b`, '对方邀请你参演'],
])('leads a friend from the message into the invitation, and shows nothing of its link: %#', async (text, words) => {
  const row = show(text)
  expect(row.text()).toContain(words)
  expect(row.html()).not.toMatch(/https|secret/)
  await row.get('.invite-card button').trigger('click')
  // The `+`, `/` and `=` arrive as %2B, %2F and %3D, and the space as %20.
  const query = 'invitationId=invite-1&capability=secret%2B%2F%3D&role=%E5%AD%99%E5%A5%B3%20%E4%B8%80'
  await vi.waitFor(() => expect(app.opened).toEqual([`navigate /pages/cast/cast-accept?${query}`]))
})

it.each([SUPPORT_INVITATION_PAGE, WATCH_INVITATION_PAGE] as const)('leads a friend to a premiere: %s', async (page) => {
  shareConnections.fetchPremiere = async (premiereId) => ({
    premiereId,
    title: `${premiereId} 雨停之前别回头`,
    state: 'scheduled',
    publicStatusText: '',
  })
  // What is appended after the signature, including the fragment, must not reach the address that
  // is opened.
  const row = show(`${buildSignedInviteUrl(page, 'rain', 'secret+/=')}&inv=123456789&isappinstalled=0&utm_id=a|b#rd`)
  expect(row.text()).toContain('对方邀请你参加首映礼')
  await vi.waitFor(() => expect(row.text()).toContain('《rain 雨停之前别回头》'))
  expect(row.html()).not.toMatch(/https|secret/)
  await row.get('.invite-card button').trigger('click')
  await vi.waitFor(() => expect(app.opened).toEqual([`navigate ${page}?premiereId=rain&sig=secret%2B%2F%3D`]))
})

it('offers authors no way into what they have sent', () => {
  expect(show(`${WORDS}\n${link}`, 'author').find('.invite-card button').exists()).toBe(false)
})

// Each case changes one thing: the host, the scheme, a parameter's name, the page, or the number
// of links.
it.each([
  link.replace('https://', 'https://elsewhere.'),
  link.replace('https:', 'http:'),
  link.replace('capability', 'something'),
  link.replace('cast-accept', 'cast-upload'),
  `${link} ${link}`,
])('takes nothing else for an invitation: %s', (text) => {
  expect(show(text).find('.invite-card').exists()).toBe(false)
})
