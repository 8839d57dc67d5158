/*
 * Checks the texts of an invitation by changing a few fields of one sample ticket and comparing
 * just the fields named in each row.
 */
import { beforeEach, expect, it } from 'vitest'
import { poseZone } from '../../../../tests/support/phone-zone'
import type { PremiereTicket } from '../tickets/entry-records'
import { invitationTexts } from './invitation-texts'

const ticket: PremiereTicket = {
  ticketId: 't',
  premiereId: 'p',
  displayTicketNo: 'A-1',
  ownerName: '小满',
  dramaTitle: '伞下',
  zone: '亲友席',
  source: 'assist',
  seatCode: '',
  state: 'issued',
  issuedAt: '',
  checkedInAt: null,
  seatedAt: null,
  revision: 1,
  slotLabel: '',
  startsAt: '2026-06-18T12:00:00Z',
  opensAt: '2026-06-18T11:50:00Z',
  correlationId: 'c',
  closesAt: '2026-06-18T16:10:00Z',
}

// The expected times rest on this zone: 12:00Z has to read 20:00.
beforeEach(() => poseZone(8))

// The unchanged ticket closes after midnight, so its check-in shows both days; a closing time on
// the same day drops them. A title of 25 characters keeps 19 and gets an ellipsis, and blank
// values get their fallback texts.
it.each<[Partial<PremiereTicket>, Partial<ReturnType<typeof invitationTexts>>]>([
  [{}, { title: '《伞下》', date: '2026.06.18 20:00', checkIn: '06.18 19:50–06.19 00:10', seat: '亲友席' }],
  [
    { closesAt: '2026-06-18T12:00:00Z', slotLabel: '周日晚' },
    { checkIn: '19:50–20:00', date: '周日晚' },
  ],
  [
    { dramaTitle: '《伞下》', slotLabel: '2026-06-18T12:00:00Z' },
    { title: '《伞下》', date: '2026.06.18 20:00' },
  ],
  [{ dramaTitle: '《雨》和《夜》' }, { title: '《雨》和《夜》' }],
  [{ dramaTitle: '字'.repeat(25) }, { title: `《${'字'.repeat(19)}…》`, isLong: true }],
  [
    { dramaTitle: ' ', opensAt: '' },
    { title: '首映礼邀请函', checkIn: '检票时间待确认' },
  ],
])('writes an invitation for %j', (changes, texts) => {
  expect(invitationTexts({ ...ticket, ...changes })).toMatchObject(texts)
})
