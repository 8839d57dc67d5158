/*
 * Checks which resource references are let through and which reason is given for the others. Rows
 * match only part of the result, so each names just the field it is about.
 */
import { expect, it } from 'vitest'
import type { NotificationItem } from '../inbox/inbox-records'
import { validateNotificationIntent } from './notification-intents'

const notice = (
  kind: NotificationItem['kind'],
  deepLinkKind: NotificationItem['deepLinkKind'],
  ref?: string | null,
) => ({ notificationId: 'n', cursor: 1, kind, deepLinkKind, resourceRef: ref ?? null, payload: {}, readAt: null })
/**
 * Equal account keys and an empty set rule out the account and replay refusals. Validation only
 * reads the set, so the rows can share it.
 */
const context = { accountKey: 'me', ledger: { accountKey: 'me', consumed: new Set<string>() } }

// The length limit is tested on both sides, 128 and 129. HTTPx is refused because forbidden words
// are found anywhere and in either case. The last row shows that a reference is checked even if
// the target doesn't use it.
it.each<[string, NotificationItem, object]>([
  [
    'a work',
    notice('system', 'release', 'r-1:a.b'),
    { routePath: 'pages/consume/drama-detail', params: { id: 'r-1:a.b' } },
  ],
  ['a kind that may not lead there', notice('interaction', 'premiere', 'p'), { reasonCode: 'kind_mismatch' }],
  ['no resource', notice('interaction', 'release'), { reasonCode: 'resource_required' }],
  ['a hyphen in front', notice('system', 'release', '-r'), { reasonCode: 'resource_forbidden' }],
  ['a blank', notice('system', 'release', 'a b'), { reasonCode: 'resource_forbidden' }],
  ['an address', notice('system', 'release', 'HTTPx'), { reasonCode: 'resource_forbidden' }],
  ['a secret', notice('system', 'release', 'myToken'), { reasonCode: 'resource_forbidden' }],
  ['128 characters', notice('system', 'release', 'a'.repeat(128)), { ok: true }],
  ['129 characters', notice('system', 'release', 'a'.repeat(129)), { reasonCode: 'resource_forbidden' }],
  ['an unsafe resource that nobody needs', notice('system', 'none', 'a b'), { reasonCode: 'resource_forbidden' }],
])('leads only to what is named safely: %s', (_name, item, expected) => {
  expect(validateNotificationIntent(item, context)).toMatchObject(expected)
})
