/*
 * Tests private messages between two people, each in an app of their own: sharing a work, talking,
 * watching together, and writing over a bad or missing network. What one side sends is checked on
 * the other, and the sender's side is checked for doubled, reordered or lingering words. The tests
 * about writing alone begin with openTalk, which leaves both in an empty talk, while the last one
 * needs just one person and a comment.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const WORK = '雨停之前别回头'

const openTab = (page: Page) => page.evaluate(() => void (location.hash = '#/pages/social/messages'))
/**
 * Looks only inside the log, so the same words in the input field don't count.
 */
const message = (page: Page, text: string) => page.getByRole('log').getByText(text, { exact: true })

async function say(page: Page, text: string): Promise<void> {
  await page.getByLabel('消息内容').fill(text)
  await page.getByRole('button', { name: '发送消息' }).tap()
}

/** All that the phone keeps while the app is closed. */
const readStorage = (page: Page): Promise<string> =>
  page.evaluate(async () => {
    const caches = await Promise.all((await window.caches.keys()).map((name) => window.caches.open(name)))
    // Of the caches the addresses are taken and of the databases the names, while both web
    // storages are read with their contents.
    const kept = await Promise.all(caches.map(async (cache) => (await cache.keys()).map(({ url }) => url)))
    const databases = (await indexedDB.databases()).map(({ name }) => name)
    return JSON.stringify([Object.entries(localStorage), Object.entries(sessionStorage), kept, databases])
  })

it('lets two people share a work, talk about it, each word once, and meet to watch it', async () => {
  const linwan = await openApp({ as: 'linwan', path: '/pages/consume/drama-detail?releaseId=drama-umbrella' })
  // On a busy machine the home page stands there first, which has such a button, too.
  const drama = linwan.page.locator('[data-route="pages/consume/drama-detail"]')
  await drama.getByRole('button', { name: '分享', exact: true }).tap()
  await linwan.page.getByRole('button', { name: '分享给陈默' }).tap()
  const send = linwan.page.getByRole('button', { name: '发送', exact: true })
  // The tap is handed over instead of being made first, so that a notice that soon goes away isn't
  // missed.
  await seeInPassing(linwan.page, '已发送', () => send.tap())

  const chenmo = await openApp({ as: 'chenmo', meets: linwan, path: '/pages/social/messages' })
  await chenmo.page.getByRole('button', { name: /^林晚.*1条未读消息/ }).tap()
  await chenmo.page.getByRole('button', { name: `查看${WORK}` }).waitFor()
  await say(chenmo.page, '最后一集我看了三遍')
  await message(chenmo.page, '最后一集我看了三遍').waitFor()

  await openTab(linwan.page)
  await linwan.page.getByRole('button', { name: /^陈默/ }).tap()
  await message(linwan.page, '最后一集我看了三遍').waitFor()
  // No answer comes, but the next page shows that it has arrived.
  await linwan.service.fail({ path: '/api/v1/messages', method: 'POST', does: 'drop-answer' })
  await say(linwan.page, '那把伞其实是我外婆的')
  // The field empties without waiting for an answer, since none comes here.
  expect(await linwan.page.getByLabel('消息内容').inputValue()).toBe('')
  // The fault is still in force, so this must end without any answer to the sending itself.
  // Clearing the faults earlier would let an ordinary retry hide that.
  await linwan.page.getByText('正在发送').waitFor({ state: 'detached' })
  await linwan.service.clearFaults()

  await message(chenmo.page, '那把伞其实是我外婆的').waitFor()
  for (const { page } of [linwan, chenmo]) {
    // The message was stored though its answer got lost. A second attempt must not show up as a
    // second message on either phone.
    expect(await message(page, '那把伞其实是我外婆的').count()).toBe(1)
    // Its own words stay on the phone until it has heard that they arrived.
    await expect.poll(() => readStorage(page)).not.toMatch(/外婆|三遍/)
  }

  await linwan.page.evaluate(() => void (location.hash = '#/pages/social/watch-together?releaseId=drama-umbrella'))
  await linwan.page.getByRole('button', { name: /^陈默/, pressed: false }).tap()
  await linwan.page.getByRole('button', { name: '发送邀请并进入房间' }).tap()
  await chenmo.page.getByRole('button', { name: '接受邀请并进入' }).tap()
  for (const { page } of [linwan, chenmo]) await page.getByRole('button', { name: '我准备好了' }).tap()
  // A loop of its own, because everybody is ready only after both have tapped. Within the loop
  // above, the first wait would hold up the second tap.
  for (const { page } of [linwan, chenmo]) await page.getByText('全员已准备').waitFor()

  await chenmo.page.getByRole('button', { name: '回私信' }).tap()
  await chenmo.page.getByRole('button', { name: `查看${WORK}` }).tap()
  await chenmo.page.getByRole('button', { name: '开始播放' }).waitFor()
})

/** Two people who have never written to each other, each in their talk. */
async function openTalk() {
  const linwan = await openApp({ as: 'linwan', path: '/pages/social/messages', pose: { keyboard: 'touch' } })
  const chenmo = await openApp({ as: 'chenmo', meets: linwan, path: '/pages/social/messages' })
  for (const [phone, name] of [
    [linwan, '陈默'],
    [chenmo, '林晚'],
  ] as const) {
    await phone.page.getByRole('button', { name: `与${name}聊天` }).tap()
    await phone.page.getByText('还没有消息').waitFor()
  }
  return { linwan, chenmo }
}

it('has six short messages on the screen at the tap, and once and in order on both phones, in a real network', async () => {
  const { linwan, chenmo } = await openTalk()
  // The faults start only after both talks are open, so they disturb the messages and not the way
  // there.
  await linwan.service.call('PUT', '/dev/faults', { mood: 'real-life', seed: 7 })
  const words = ['明天七点', '老地方见', '记得带伞', '我请你喝热可可', '好', '别迟到']
  const field = linwan.page.getByLabel('消息内容')
  await field.tap()
  for (const text of words) {
    await field.pressSequentially(text, { delay: 40 })
    await field.press('Enter')
    // Read straight after the key without polling: the message must be there once, and the field
    // empty, before the network has any say.
    expect([await message(linwan.page, text).count(), await field.inputValue()]).toEqual([1, ''])
  }
  for (const { page } of [chenmo, linwan]) {
    // The whole list is compared, so a missing, doubled or misplaced message fails. The long limit
    // leaves room for repeated attempts.
    await expect.poll(() => page.locator('.thread-row__bubble').allTextContents(), { timeout: 60_000 }).toEqual(words)
  }
  await expect.poll(() => linwan.page.getByText('正在发送').count(), { timeout: 60_000 }).toBe(0)
  // Checked again once nothing is being sent, since a late confirmation could still move or double
  // a message.
  expect(await linwan.page.locator('.thread-row__bubble').allTextContents()).toEqual(words)
})

it('sends what was written without a network once the app is opened again, and shows it to nobody else who signs in there', async () => {
  const { linwan, chenmo } = await openTalk()
  // Drops the "#", so "#/pages/a" becomes "/pages/a", which serves both as a path for openApp and
  // as a new hash.
  const address = new URL(linwan.page.url()).hash.slice(1)
  await linwan.context.setOffline(true)
  await say(linwan.page, '地铁里没信号')
  // The message must be on the screen before the page closes, so that the app has taken it in by
  // then.
  await message(linwan.page, '地铁里没信号').waitFor()
  await linwan.page.getByLabel('消息内容').fill('到家再说')
  await linwan.page.close()
  // The network returns only after the page is closed, so that page can't send the message itself.
  // It has to come from what the phone kept.
  await linwan.context.setOffline(false)

  const guest = await openApp({ as: 'chenmo', sameAs: linwan, path: address })
  // The other account opens the same talk on this phone and must find neither the waiting message
  // nor, below, the unfinished text.
  await guest.page.getByText('还没有消息').waitFor()
  expect(await guest.page.getByLabel('消息内容').inputValue()).toBe('')
  await guest.page.close()

  // Nobody opens the talk.
  const again = await openApp({ as: 'linwan', sameAs: linwan, path: '/pages/consume/home' })
  // The app stands on its home page, so the start alone must send what was waiting.
  await message(chenmo.page, '地铁里没信号').waitFor()
  await again.page.evaluate((hash) => void (location.hash = hash), address)
  await message(again.page, '地铁里没信号').waitFor()
  // The unfinished text was never sent, and must come back into the field for the one who wrote
  // it.
  expect(await again.page.getByLabel('消息内容').inputValue()).toBe('到家再说')
})

it('opens a comment on one’s work with a tap on its last line, also above the button that answers it', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/social/message-reactions' })
  const row = page.locator('article', { has: page.getByRole('button', { name: /^回复/ }) }).first()
  const answer = await row.getByRole('button', { name: /^回复/ }).boundingBox()
  const words = await row.locator('.interaction__text').boundingBox()
  // boundingBox gives null for something that isn't visible, and the sums below need both boxes.
  if (!answer || !words) throw new Error('the row is not drawn')
  // Takes the middle of the button across and a point 2 pixels above the end of the text. A button
  // at 280 with a width of 60 and a text at 400 with a height of 48 give the point 310, 446. If
  // the button's touch area reached up over the text, this tap would answer the comment instead of
  // opening it.
  await page.touchscreen.tap(answer.x + answer.width / 2, words.y + words.height - 2)
  await expect.poll(() => page.url()).toContain('commentId=')
})
