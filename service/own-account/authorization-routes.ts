/*
 * Serves fixed lists of the portraits and interviews that a user has authorized. One sample person
 * gets the entries below and everybody else gets empty lists, so both a full and an empty page can
 * be seen. The entries are built once and aren't changed by the routes.
 */
import { findSamplePerson } from '../people'
import { success } from '../replies'
import { signedIn, type Routes } from '../router'

/**
 * Fills in a confirmed authorization without an end. `more` is spread last so that it can override
 * these values, as the draft does to remove its confirmation.
 */
const portrait = (id: string, workTitle: string, state: string, more: object = {}) => ({
  authorizationId: `portrait-${id}`,
  workId: `work-${id}`,
  workTitle,
  state,
  version: 1,
  scope: 'promo_preview,promo_publish',
  starringMode: 'self',
  hasExplicitConfirmation: true,
  confirmedAt: '2026-11-20T08:30:00.000Z',
  expiresAt: null,
  ...more,
})

/** 贺青山 has lent his face in every way there is. */
const PORTRAITS = [
  portrait('village', '给孙女讲四十年', 'active'),
  portrait('sewing', '缝纫机响的时候', 'active', {
    scope: 'portrait',
    starringMode: 'ai',
    expiresAt: '2027-11-20T08:30:00.000Z',
  }),
  portrait('draft', '', 'draft', { hasExplicitConfirmation: false, confirmedAt: null }),
  portrait('revoked', '河堤上的口琴', 'revoked'),
  portrait('expired', '老屋的算盘', 'expired', { expiresAt: '2026-12-01T00:00:00.000Z' }),
]
const interview = (id: string, interviewTitle: string, answerSummary: string) => ({
  interviewId: `interview-${id}`,
  invitationId: `invitation-${id}`,
  answerId: `answer-${id}`,
  interviewTitle,
  answerSummary,
  confirmedAt: '2026-12-02T12:00:00.000Z',
})
/**
 * The second has an empty summary, so the page also meets an answer without one.
 */
const INTERVIEWS = [
  interview('ferry', '渡口最后一班船', '每天收工以后，他都会在煤油灯下等最后一个人。'),
  interview('school', '村小第一年', ''),
]

/**
 * If the sample person isn't found, the comparison is with undefined and nobody is the lender.
 */
const isLender = (userId: string): boolean => findSamplePerson('heqingshan')?.userId === userId

export const authorizationRoutes: Routes = {
  'GET /api/v1/privacy/authorizations/portraits': signedIn(({ account }) =>
    success({ items: isLender(account.userId) ? PORTRAITS : [] }),
  ),
  'GET /api/v1/privacy/authorizations/interviews': signedIn(({ account }) =>
    success({ items: isLender(account.userId) ? INTERVIEWS : [] }),
  ),
}
