/*
 * Leads the create tab by voice, from the first spoken sentence to a story text or to the end of
 * an interview. Each test opens a new chat on one road, gives the service the words of the next
 * recording, sends that recording and waits for the row that answers it. The two long roads run
 * once for each entry of SERVERS and end in readStory.
 */
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { SERVERS } from './support/create-tab'
import { openTelling, type Telling } from './support/telling'

const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']
const SLOW = { timeout: 45_000 }

/** The create tab in a new chat, in which nobody will type a word. */
async function openSpokenTalk(road: 'talk' | 'buttons' | 'interview', realLife?: number): Promise<Telling> {
  const telling = await openTelling({ phone: 'android', realLife })
  const { page, service } = telling
  await service.call('POST', '/dev/interviewer', { road })
  await page.locator('.chat-row').last().waitFor()
  await page.getByRole('button', { name: '打开采访列表' }).tap()
  await page.getByRole('button', { name: '新聊天' }).tap()
  await page.getByRole('dialog', { name: '采访列表' }).waitFor({ state: 'hidden' })
  return telling
}

async function speak({ service, tell, send }: Telling, text: string): Promise<void> {
  // tell and send are given no text, so the words must be with the service before the recording is
  // sent.
  await service.call('POST', '/dev/voice', { texts: [text] })
  await tell()
  await send.tap()
}

async function say(telling: Telling, text: string): Promise<void> {
  await speak(telling, text)
  // A reply counts once nine characters follow the colon, so a row that has only the name, or the
  // name and a word or two, keeps the poll waiting.
  await expect.poll(() => telling.rows(2), SLOW).toEqual(['讲述', expect.stringMatching(/^记者：.{9}/)])
}

/** Says yes to the contract, and gives the beginning of what was written. */
async function readStory({ page }: Telling): Promise<string | null> {
  await page.getByRole('button', { name: '确认并开始写故事', exact: true }).tap(SLOW)
  await page.getByRole('button', { name: '预览故事文稿', exact: true }).tap(SLOW)
  return page.getByText('我是在一个普通的下午').first().textContent()
}

it.each(SERVERS)('leads by speaking alone to a finished story, with a server $server', async ({ realLife }) => {
  const telling = await openSpokenTalk('talk', realLife)
  for (const text of TOLD) await say(telling, text)
  // Each 对 answers the question in the newest row, so that question must be there first; otherwise
  // the yes could go to the step before.
  for (const question of ['这个方向', '这个背景', '他们像不像', '就这样写', '这份大纲']) {
    await telling.page.locator('.chat-row').last().getByText(question).waitFor()
    await say(telling, '对')
  }
  expect(await readStory(telling)).toContain('红伞')
})

it.each(SERVERS)(
  'leads by speaking alone to a story whose steps are buttons, with a server $server',
  async ({ realLife }) => {
    const telling = await openSpokenTalk('buttons', realLife)
    const { page } = telling
    const tap = (name: string) => tapAfterSheet(page.getByRole('button', { name, exact: true }), SLOW)
    for (const text of TOLD) await say(telling, text)
    for (const step of ['确认故事方向', '生成故事背景', '确认故事背景', '生成人物侧写', '确认人物侧写', '生成创作方式'])
      await tap(step)
    const drawer = page.getByRole('dialog', { name: '故事创作资产' })
    await tap('选择创作方式')
    await drawer.getByRole('button', { name: '选择' }).first().tap()
    await drawer.getByRole('button', { name: '确认创作方式' }).tap(SLOW)
    await drawer.waitFor({ state: 'hidden' })
    await tap('生成大纲')
    await tap('查看大纲')
    await drawer.getByRole('button', { name: '确认整本大纲' }).tap(SLOW)
    expect(await readStory(telling)).toContain('红伞')
  },
)

it('ends an interview by speaking alone, and goes on with whoever takes over', async () => {
  const telling = await openSpokenTalk('interview')
  const { page, rows } = telling
  // Looks at the newest row alone and accepts any speaker, since say passes only with a row that
  // begins with 记者：.
  const hears = (words: RegExp) => expect.poll(() => rows(1), SLOW).toEqual([expect.stringMatching(words)])
  await say(telling, '我想讲讲我外婆，她在灯笼巷修伞。')
  await speak(telling, '结束采访')
  await hears(/采访先到这里？/)
  await speak(telling, '开始整理')
  await hears(/我是整理师/)
  await speak(telling, '开始吧')
  await hears(/好，《.+》交给我/)
  // After a reload the page has lost its memory, so the name must come from what was kept of the
  // chat.
  await page.reload()
  await page.getByText('Miroo（AI小说构架师）').waitFor(SLOW)
})
