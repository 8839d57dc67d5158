/*
 * Turns a ticket into the strings of its invitation, with a fallback text for a missing inviter,
 * date or check-in time. Date and check-in are worked out first, because the note on Beijing time
 * is made from the finished text.
 */
import { beijingTimeNote, formatPremiereTime } from '@/lib/date-time'
import { invitationTitle } from '../invitation-title'
import type { PremiereTicket } from '../tickets/entry-records'

/** What is written on the invitation of one ticket. */
export function invitationTexts(ticket: PremiereTicket, creatorName = '') {
  const { text: title, long: isLong } = invitationTitle(ticket.dramaTitle)
  const role = ticket.source === 'assist' ? '亲友团' : '观众'
  const [date, checkIn] = [dateOf(ticket), checkInOf(ticket)]
  return {
    title,
    isLong,
    description: `${ticket.ownerName}，诚邀你以${role}身份入座，一起见证${title}正式亮相。`,
    inviter: creatorName.trim() || '首映主创',
    date: date + beijingTimeNote(date),
    checkIn: checkIn + beijingTimeNote(checkIn),
    seat: [ticket.zone, ticket.seatCode].filter((text) => text.trim()).join(' · '),
    number: ticket.displayTicketNo,
  }
}

function dateOf({ slotLabel, startsAt }: PremiereTicket): string {
  const label = slotLabel.trim()
  // A label in words, such as "周日晚", is kept as it is. One that begins like an ISO time is
  // formatted as the start time would be.
  if (label && !/^\d{4}-\d\d-\d\dT/.test(label)) return label
  return formatPremiereTime(label || startsAt)?.replaceAll('-', '.') ?? '档期待确认'
}

/** "19:50–20:00", with the days where there are two. */
function checkInOf({ opensAt, closesAt }: PremiereTicket): string {
  const [opens, closes] = [formatPremiereTime(opensAt), formatPremiereTime(closesAt)]
  if (!opens || !closes) return '检票时间待确认'
  const isOneDay = opens.slice(0, 10) === closes.slice(0, 10)
  // On one day "2026-06-18 19:50" is cut to "19:50"; over two it becomes "06.18 19:50".
  return [opens, closes].map((time) => (isOneDay ? time.slice(11) : time.slice(5).replace('-', '.'))).join('–')
}
