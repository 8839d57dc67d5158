/*
 * Plays the interview chat through to the next stage and beyond, each step by saying something and
 * waiting for the last rows to show the reply. The first test reloads between the steps, holds
 * back the chat's reading once, and ends with a finished story that is adopted and named. The
 * second makes sending and reading fail in turn, and checks that unsent words and a draft outlive
 * the move to the next chat. Order matters throughout: a reply must be there before the next words
 * are said.
 */
import { expect, it } from 'vitest'
import { openNewTalk, SERVERS } from './support/create-tab'
import { seeInPassing } from './support/passing-words'
import { tellingOn } from './support/telling'

/**
 * The story's name is expected to contain 外婆 at the end of the first test, a word that comes from
 * this sentence.
 */
const TOLD = '我想讲讲我外婆，她在灯笼巷修伞。'

it.each(SERVERS)(
  'leads an interview through the curator to a story, with reloads and a server $server',
  async ({ realLife }) => {
    const app = await openNewTalk({ road: 'interview' }, 'android', realLife)
    const { page, service, say, rows, countOnServer } = app
    await say(TOLD)
    // Nine characters must follow the speaker's name, so an empty or barely begun reply doesn't
    // count.
    await expect.poll(() => rows(1)).toEqual([expect.stringMatching(/^记者：.{9}/)])
    await say('结束采访')
    const question = expect.stringMatching(/^记者：采访先到这里/)
    await expect.poll(() => rows(2)).toEqual(['我：结束采访', question])
    await page.reload()
    await expect.poll(() => rows(2)).toEqual(['我：结束采访', question])

    // These words go away by themselves, so the saying is handed over as an action and happens
    // while somebody is already looking.
    await seeInPassing(page, /正在整理采访素材|整理师正在准备故事线/, () => say('开始整理'))
    await page.reload()
    const curator = expect.stringMatching(/^记者：我是整理师/)
    await expect.poll(() => rows(3), { timeout: 15_000 }).toEqual([question, '我：开始整理', curator])
    await page.getByText('Miroo（AI故事资产整理师）').waitFor()
    // The chat shows both commands as the teller's own rows, yet neither may be found on the
    // server. Ordinary words are counted there, as the second test shows with a count of 1.
    expect([await countOnServer('结束采访'), await countOnServer('开始整理')]).toEqual([0, 0])

    await page.reload()
    await say('开始吧')
    await page.getByText('Miroo（AI小说构架师）').waitFor({ timeout: 15_000 })
    const architect = expect.stringMatching(/^记者：好，《.+》交给我/)
    await expect.poll(() => rows(2)).toEqual(['我：开始吧', architect])
    // It stands there before the server has answered.
    await service.fail({ path: '/api/v1/creation/chats/*', method: 'GET', does: 'hang' })
    await page.reload()
    await expect.poll(() => rows(2)).toEqual(['我：开始吧', architect])
    // With the reading restored, the same two rows must come again, so what stood there before the
    // answer agrees with what the server tells.
    await service.clearFaults()
    await page.reload()
    await expect.poll(() => rows(2)).toEqual(['我：开始吧', architect])
    await page.getByText('Miroo（AI小说构架师）').waitFor()
    // The story is begun once, also if more is said.
    await say('外婆的红伞，一定要写进去。')
    // The lookahead turns down a reply that opens like the architect's first one, with 好，《, which
    // would mean that the story was begun again.
    await expect.poll(() => rows(1)).toEqual([expect.stringMatching(/^记者：(?!好，《).{9}/)])
    // A finished story lies among those that its teller hasn't seen yet.
    await page.locator('.chat-header__dot').waitFor()
    await page.getByRole('button', { name: '我的故事' }).tap()
    await page.getByText('开始阅读').tap()
    await page.getByRole('button', { name: '写得可以，采用此版本' }).tap()
    await page.getByRole('button', { name: '确认', exact: true }).tap()
    await expect.poll(() => page.getByRole('textbox', { name: '故事名' }).inputValue()).toContain('外婆')
    // The confirmation must be in sight before the second step back is taken.
    await page.goBack()
    await page.getByText('版本已确认', { exact: true }).waitFor()
    await page.goBack()
    await expect.poll(() => page.locator('.chat-header__dot').count()).toBe(0)
  },
)

it('takes what was not sent along to the chat about the story, though no chat can be read for a while', async () => {
  const app = await openNewTalk({ road: 'interview' })
  const { page, service, say, field, countOnServer } = app
  const { record, tell, send, rows, heard } = tellingOn(app)
  const SLOW = { timeout: 45_000 }
  await say(TOLD)
  await expect.poll(() => rows(1), SLOW).toEqual([expect.stringMatching(/^记者：.{9}/)])
  await say('结束采访')
  await expect.poll(() => rows(1), SLOW).toEqual([expect.stringMatching(/采访先到这里/)])
  await say('开始整理')
  await expect.poll(() => rows(1), SLOW).toEqual([expect.stringMatching(/我是整理师/)])

  // The words never reach the server, so the row stays marked as unsent and can be tried again
  // further down.
  await service.fail({ path: '/api/v1/creation/chats/*/input-intents', method: 'POST', does: 'drop-request' })
  await say('伞柄里有一颗红豆。')
  await page.getByRole('button', { name: '未发送，点击重试' }).waitFor(SLOW)
  await page.getByRole('button', { name: '切换到录音模式' }).tap()
  await record.waitFor()
  // These are the words that `heard` has to report once the recording has been sent again.
  await service.call('POST', '/dev/voice', { texts: ['她从来不说累。'] })
  await tell()
  await send.tap()
  await expect.poll(() => rows(1), SLOW).toEqual(['讲述 [重试 删除]'])
  await service.clearFaults()

  // The listener is there before the fault, so the first lost request counts too. More than five
  // are awaited, which shows that the page keeps trying.
  const lost: string[] = []
  page.on('requestfailed', (request) => lost.push(request.url()))
  await service.fail({ path: '/api/v1/creation/chats/*', method: 'GET', does: 'drop-request' })
  await say('开始吧')
  await expect.poll(() => lost.length, SLOW).toBeGreaterThan(5)
  expect(await rows(3)).toContain('我：开始吧')
  // This is typed while the chat can't be read, and must still be in the field when the architect
  // has taken over.
  await field.fill('还有一件事')
  await service.clearFaults()
  await page.getByText('Miroo（AI小说构架师）').waitFor(SLOW)
  expect(await field.inputValue()).toBe('还有一件事')

  await page.getByRole('button', { name: '未发送，点击重试' }).tap()
  // One thing is said at a time.
  await expect.poll(async () => (await rows(3)).slice(1), SLOW).toContainEqual(expect.stringMatching(/^记者：.{9}/))
  expect(await countOnServer('伞柄里有一颗红豆。')).toBe(1)
  // The recording goes out after the reply to the text has come, which gives the four rows at the
  // end their fixed order.
  await page.getByRole('button', { name: '重试', exact: true }).tap()
  await expect.poll(heard, SLOW).toEqual(['她从来不说累。'])
  await expect
    .poll(() => rows(4), SLOW)
    .toEqual([
      '我：伞柄里有一颗红豆。',
      expect.stringMatching(/^记者：.{9}/),
      '讲述',
      expect.stringMatching(/^记者：.{9}/),
    ])
})
