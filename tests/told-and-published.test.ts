/*
 * Follows one story through three openings of the app: told in a talk, then read, named and
 * published after a restart, then opened by a friend from the copied link. Each opening is handed
 * the one before it as sameAs. The steps build on each other, so a failure early on stops the
 * rest.
 */
import { expect, it } from 'vitest'
import { openApp, originOf, type OpenedApp } from './support/app'
import { openNewTalk, SERVERS } from './support/create-tab'
import { seeInPassing } from './support/passing-words'

const TITLE = '灯笼巷的红伞'

/** Ends the app in the middle of its work, and opens the list of stories after a restart. */
async function restart(app: OpenedApp, realLife?: number): Promise<OpenedApp> {
  await app.page.close()
  return openApp({ as: 'linwan', realLife, sameAs: app, path: '/pages/create/my-stories' })
}

async function tellStory(realLife?: number): Promise<OpenedApp> {
  const talk = await openNewTalk({ road: 'interview' }, 'android', realLife)
  for (const text of ['我想讲讲我外婆，她在灯笼巷修伞。', '结束采访', '开始整理']) {
    // The next text waits until the last row is a line of the interviewer with at least nine
    // characters after its label. A reply that has only just begun doesn't count.
    await talk.say(text)
    await expect.poll(() => talk.rows(1), { timeout: 15_000 }).toEqual([expect.stringMatching(/^记者：.{9}/)])
  }
  await talk.say('开始吧')
  await talk.page.getByText('Miroo（AI小说构架师）').waitFor({ timeout: 15_000 })
  return talk
}

it.each(SERVERS)(
  'leads from a talk to a published story that a friend opens, with a server $server',
  async ({ realLife }) => {
    const { page, ...shelf } = await restart(await tellStory(realLife), realLife)
    const tap = (name: string) => page.getByRole('button', { name, exact: true }).tap()
    await page.getByText('开始阅读').tap({ timeout: 20_000 })
    await tap('写得可以，采用此版本')
    await tap('确认')
    await page.getByRole('textbox', { name: '故事名' }).fill(TITLE)
    await seeInPassing(page, '故事信息已保存', () => tap('保存'))

    // The page was taken out of the app above, so it is put back here: restart closes it before it
    // opens the next one.
    const published = await restart({ page, ...shelf }, realLife)
    const card = published.page.locator('.story-card').getByText(TITLE)
    const named = (name: string) => published.page.getByRole('button', { name, exact: true })
    await card.tap()
    // The tap is handed over as a function, so that seeInPassing can make it itself when it is
    // ready for the notice.
    await seeInPassing(published.page, '已提交审核，通过后自动发布', () => named('提交审核并发布').tap())
    await published.page.goBack()
    await published.page.getByText('已发布').waitFor({ timeout: 30_000 })
    await card.tap()
    await published.page.getByRole('button', { name: /分享/ }).first().tap()
    await named('复制链接').tap()

    const link = new URL(await published.page.evaluate(() => navigator.clipboard.readText()))
    // Only the path and the query of the copied link are used. The origin is that of the web build
    // under test, whatever host the link names.
    const friend = { build: 'web', origin: originOf('web'), path: link.pathname + link.search } as const
    const { page: sharedPage } = await openApp({ sameAs: published, ...friend })
    await expect.poll(() => sharedPage.getByText(TITLE).count()).toBeGreaterThan(0)
  },
)
