/*
 * Leads a new chat to a finished story on two roads, one by tapping the button of each step and
 * one by answering 对 to each question. Reloads come in the middle, so the page has to find its
 * place again from what was kept. Both roads end in readStory, where the answer to the approval
 * gets lost, and a last test answers a question about the direction in the chat.
 */
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openNewTalk, SERVERS } from './support/create-tab'
import { seeInPassing } from './support/passing-words'

const TOLD = ['我想讲讲我外婆，她在灯笼巷修伞。', '每次下雨，她都撑着一把红伞来接我。', '那把伞总是往我这边歪。']

const named = (page: Awaited<ReturnType<typeof openNewTalk>>['page'], name: string) =>
  page.getByRole('button', { name, exact: true })

/** Says yes to the contract, and gives the beginning of what was written. */
async function readStory({ page, service }: Awaited<ReturnType<typeof openNewTalk>>): Promise<string | null> {
  // The server hears the yes, and the phone never hears of it.
  await service.fail({ path: '/api/v1/creation/novel-generations/approve', does: 'drop-answer', times: 1 })
  await named(page, '确认并开始写故事').tap()
  // Waiting for the dialog keeps the reload from coming before the page has acted on the yes.
  await page.getByRole('dialog', { name: '故事生成进度' }).waitFor()
  await page.reload()
  // No second yes is given: after the reload the page has to learn from the back end that the
  // writing was approved.
  await named(page, '预览故事文稿').tap()
  return page.getByText('我是在一个普通的下午').first().textContent()
}

it.each(SERVERS)(
  'leads by buttons to a finished story, with reloads on the way and a server $server',
  async ({ realLife }) => {
    const app = await openNewTalk({ road: 'buttons' }, 'android', realLife)
    const { page, say } = app
    for (const text of TOLD) await say(text)
    await named(page, '确认故事方向').tap()
    await tapAfterSheet(named(page, '生成故事背景'))
    await named(page, '确认故事背景').waitFor()
    await page.reload()
    // The cat is in none of the sentences in TOLD, so finding it in the drawer shows that the
    // background took in this late addition.
    await say('门口还有一只橘猫。')
    await named(page, '查看故事背景').tap()
    const drawer = page.getByRole('dialog', { name: '故事创作资产' })
    // Exact names matter: a loose 选择 would also match 已选择.
    const inDrawer = (name: string) => drawer.getByRole('button', { name, exact: true })
    await drawer.getByText('橘猫').waitFor()
    await inDrawer('关闭故事资产').tap()
    await drawer.waitFor({ state: 'hidden' })
    await named(page, '确认故事背景').tap()
    await tapAfterSheet(named(page, '生成人物侧写'))
    await tapAfterSheet(named(page, '确认人物侧写'))
    await tapAfterSheet(named(page, '生成创作方式'))

    await named(page, '选择创作方式').tap()
    await inDrawer('选择').first().tap()
    await inDrawer('已选择').waitFor()
    await tapAfterSheet(inDrawer('确认创作方式'))
    await drawer.waitFor({ state: 'hidden' })
    await named(page, '生成大纲').tap()
    await named(page, '确认整本大纲').tap()
    await named(page, '确认并开始写故事').waitFor()
    await page.reload()
    expect(await readStory(app)).toContain('红伞')
  },
)

it.each(SERVERS)(
  'leads by talking to a finished story, with reloads on the way and a server $server',
  async ({ realLife }) => {
    const app = await openNewTalk({ road: 'talk' }, 'android', realLife)
    const { page, say } = app
    for (const text of TOLD) await say(text)
    for (const question of ['这个方向', '这个背景', '他们像不像', '就这样写', '这份大纲']) {
      await page.locator('.chat-row').last().getByText(question).waitFor()
      // Reloads once, between a question and its answer, so 对 has to find the question that was
      // asked before.
      if (question === '就这样写') await page.reload()
      await say('对')
    }
    expect(await readStory(app)).toContain('红伞')
  },
)

it('takes an answer in the chat for the question about the direction', async () => {
  const { page, say, service } = await openNewTalk({ road: 'buttons', loopAsks: true })
  // With three sentences last is 2: the first two are told before the pace changes, and the third
  // only after it.
  const last = TOLD.length - 1
  for (const text of TOLD.slice(0, last)) await say(text)
  // Long enough to be seen on a busy machine.
  await service.call('POST', '/dev/interviewer', { pace: 0.5 })
  await seeInPassing(page, '正在整理素材…', () => say(TOLD[last] ?? ''))
  await page.getByText('正在整理素材…').waitFor({ state: 'hidden' })
  await say('留下那把红伞。')
  await expect.poll(() => named(page, '确认故事方向').isVisible()).toBe(true)
})
