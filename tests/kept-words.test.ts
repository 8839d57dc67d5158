/*
 * Checks that unfinished words outlive the closing of their page, stay hidden from another account
 * on the same phone, and follow from one window to another. Apps are chained with `sameAs`, so
 * that later pages find what earlier ones have kept. The second half opens the same kind of text
 * in two windows through functions of one shape, writes in the second window and reads the first
 * with `see`.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { developmentOrigin, openApp, type OpenedApp } from './support/app'
import { chatOn, CREATE_TAB } from './support/create-tab'
import { seeInPassing } from './support/passing-words'

const DRAMA = '/pages/consume/drama-detail?releaseId=drama-umbrella'
const INTERVIEW = '/pages/create/interview?interviewId=interview-umbrella'
const REVIEW = '红伞撑开的那一刻，我就知道值了。'
const ANSWER_FIELD = '本人的文字回答'
const ANSWER = '是外公从供销社换来的。'

/** Where somebody was writing when the phone closed the app. */
async function openFields(as: string, sameAs?: OpenedApp) {
  // The interview is opened with `sameAs: drama`, so one phone holds both pages, and a caller who
  // passes `sameAs` joins an earlier phone.
  const drama = await openApp({ as, sameAs, path: DRAMA })
  await drama.page.getByRole('tab', { name: '剧评' }).tap()
  await drama.page.getByRole('button', { name: '写剧评' }).tap()
  const interview = await openApp({ as, sameAs: drama, path: INTERVIEW })
  return {
    drama,
    interview,
    review: drama.page.getByRole('textbox', { name: '剧评内容' }),
    answer: interview.page.getByRole('textbox', { name: ANSWER_FIELD }),
    // Just the pages are closed. What the phone has stored stays, and the closed app can still be
    // named as `sameAs`.
    async close(): Promise<void> {
      await drama.page.close()
      await interview.page.close()
    },
  }
}

/** All that somebody can read on a page, and in its fields. */
const see = (page: Page): Promise<string> =>
  page.evaluate(() => {
    // `innerText` leaves out what is typed into fields, so their values are added by hand.
    const fields = [...document.querySelectorAll<HTMLInputElement>('input, textarea')].map(({ value }) => value)
    return [document.body.innerText, ...fields].join('\n')
  })

it('has a review and an answer again after the app was closed, for nobody but their writer', async () => {
  const first = await openFields('linwan')
  await first.review.fill(REVIEW)
  await first.answer.fill(ANSWER)
  await first.close()

  const other = await openFields('chenmo', first.drama)
  expect(await other.review.inputValue()).toBe('')
  // The server refuses it, and the phone has kept it for somebody else.
  await other.interview.page.getByText('当前会话或采访权限已失效').waitFor()
  // The address that names the interview was refused, so this goes in through the list, where the
  // other account has an interview of its own whose answer field must be empty.
  const own = await openApp({ as: 'chenmo', sameAs: first.drama, path: '/pages/create/interview' })
  await own.page.getByRole('button', { name: /^外婆的红雨伞/ }).tap()
  expect(await own.page.getByRole('textbox', { name: ANSWER_FIELD }).inputValue()).toBe('')
  const seen = await Promise.all([other.drama, other.interview, own].map(({ page }) => see(page)))
  // All three pages of the second account are joined into one text, and one hit for the review or
  // the answer is enough to fail.
  expect(seen.join()).not.toMatch(new RegExp(`${REVIEW}|${ANSWER}`))
  await own.page.close()
  await other.close()

  const again = await openFields('linwan', first.drama)
  // The first writer comes back after somebody else has used the phone, so the other account's
  // visit must not have wiped anything.
  expect([await again.review.inputValue(), await again.answer.inputValue()]).toEqual([REVIEW, ANSWER])
  const { page } = again.drama
  await seeInPassing(page, '剧评已发布', () => page.getByRole('button', { name: '发表剧评' }).tap())
  await again.drama.page.getByRole('button', { name: '写剧评' }).tap()
  // Publishing has to clear the kept text, or the sheet would open with the old review.
  expect(await again.review.inputValue()).toBe('')
})

/**
 * A button that opens a sheet may share its name with one inside it. The last one in the document
 * is taken.
 */
const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().tap()

async function openReview(isSecond: boolean, sameAs?: OpenedApp): Promise<OpenedApp> {
  // The two windows show different pages, the drama and its list of reviews, which must share one
  // draft for the same release.
  const path = isSecond ? '/pages/consume/reviews-list?releaseId=drama-umbrella' : DRAMA
  const app = await openApp({ as: 'linwan', sameAs, path })
  if (!isSecond) await app.page.getByRole('tab', { name: '剧评' }).tap()
  await tap(app.page, '写剧评')
  return app
}

async function openComment(isSecond: boolean, sameAs?: OpenedApp): Promise<OpenedApp> {
  const pose = { section: 'comments', keyboard: 'touch' }
  const app = await openApp({ origin: developmentOrigin(), file: 'dev/kit/phone.html', as: 'linwan', sameAs, pose })
  // As with the reviews, the second window comes to the comment from another place than the first.
  await tap(app.page, isSecond ? '播放页评论' : '首页评论')
  await tap(app.page, '写评论')
  return app
}

async function openFeedback(_isSecond: boolean, sameAs?: OpenedApp): Promise<OpenedApp> {
  const app = await openApp({ as: 'linwan', sameAs, path: '/pages/me/help-feedback?compose=1' })
  // Both windows fill in the contact, so the end of the test can tell whether sending from the
  // second also empties it in the first.
  await app.page.getByPlaceholder('手机号或微信号').fill('13800010001')
  return app
}

async function openTalk(_isSecond: boolean, sameAs?: OpenedApp): Promise<OpenedApp> {
  const app = await openApp({ as: 'linwan', sameAs, path: CREATE_TAB })
  await app.page.locator('.chat-row').last().waitFor()
  await chatOn(app).chooseKeyboard()
  return app
}

it.each([
  ['a review', openReview, '剧评内容', '发表剧评'],
  ['a comment', openComment, '写评论', '发送'],
  ['a feedback', openFeedback, '问题描述', '提交反馈'],
  ['a text for the interviewer', openTalk, '输入消息', '发送'],
])('shows %s in two windows after each letter, and in neither once it is sent', async (_what, open, name, send) => {
  const first = await open(false)
  const second = await open(true, first)
  const field = second.page.getByRole('textbox', { name })
  // One letter goes first and is awaited alone, so a draft that is passed on only in bulk would
  // not do.
  await field.pressSequentially('红')
  await expect.poll(() => see(first.page)).toContain('红')
  await field.pressSequentially('伞撑开了')
  await expect.poll(() => see(first.page)).toContain('红伞撑开了')
  await tap(second.page, send)
  await expect.poll(() => see(first.page)).not.toContain('红伞撑开了')
  // This matters for the feedback. The other three cases never type a contact and pass here at
  // once.
  expect(await see(first.page)).not.toContain('13800010001')
})
