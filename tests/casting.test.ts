/*
 * Takes an invitation to play a role through its whole life, with the author in the app and the
 * friend in a web browser. The author's steps yield a link, the friend opens it and sends a photo,
 * and the author decides on a page opened for that invitation. Around this path the tests lose
 * answers, reload pages and go back at awkward moments. What the service lists under
 * `/dev/casting` shows what has really been recorded, apart from what the screens say.
 */
import { fileURLToPath } from 'node:url'
import type { Page, Request } from 'playwright-core'
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp, originOf, type OpenedApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const FILM = 'asset-promo-village'
const PHOTO = fileURLToPath(new URL('../service/cast/sample-photo.jpg', import.meta.url))
const BETTER_PHOTO = fileURLToPath(new URL('../service/films/stills/rain-cover-1.jpg', import.meta.url))
const REASON = '光线有点暗，麻烦换一张正面的照片。'

/** One step's button often lies where that of the last one was. */
const tap = (page: Page, name: string) => tapAfterSheet(page.getByRole('button', { name, exact: true }))

/**
 * The part of an invitation that the tests read from the service's own list.
 */
interface ListedInvitation {
  invitationId: string
  state: string
  /**
   * Passed to `openApp` as the path at which the invited person starts.
   */
  opensAt: string
}

/** The author names a role and copies the link of an invitation for it. */
async function invite(realLife?: number): Promise<{ author: OpenedApp; link: URL }> {
  const author = await openApp({ realLife, as: 'heqingshan', path: `/pages/cast/role-invite?assetId=${FILM}` })
  const { page } = author
  await page.getByRole('textbox', { name: '角色名称' }).fill('摆渡人')
  await tap(page, '使用此角色')
  await tap(page, '邀请好友')
  await tap(page, '邀请微信好友')
  await seeInPassing(page, '链接已复制', () => tap(page, '复制链接'))
  // The link is only on the clipboard. It is kept as a URL because the tests put its path and
  // query behind the origin of the web build they have opened, and read the invitation's
  // parameters from it.
  return { author, link: new URL(await page.evaluate(() => navigator.clipboard.readText())) }
}

/** What the author decides upon, opened as a message of the app opens it. */
async function openReview(author: OpenedApp, { searchParams }: URL): Promise<Page> {
  const path = `/pages/cast/cast-review?assetId=${FILM}&invitationId=${searchParams.get('invitationId')}`
  const { page } = await openApp({ as: 'heqingshan', sameAs: author, path })
  // The buttons for deciding can be used only after the application has loaded, so callers get a
  // page that is ready.
  await expect.poll(() => page.getByRole('button', { name: '通过参演' }).isEnabled()).toBe(true)
  return page
}

/**
 * Picks and confirms a photo but sends nothing, so that a test can do something between the two.
 */
async function pickPhoto(page: Page, file: string): Promise<void> {
  await tap(page, '选择本人照片')
  // The wait for the file chooser starts together with the tap; begun after it, the event could
  // already be over.
  const [album] = await Promise.all([page.waitForEvent('filechooser'), tap(page, '从相册选择')])
  await album.setFiles(file)
  await tap(page, '确认选择照片')
}

async function sendPhoto(page: Page, file: string): Promise<void> {
  await pickPhoto(page, file)
  await tap(page, '提交参演申请')
  await page.getByRole('heading', { name: '提交完成' }).waitFor()
}

it.each([{ server: 'at its best' }, { server: 'far away', realLife: 2 }])(
  'casts a friend without an account, who is asked for another photo, with a server $server',
  async ({ realLife }) => {
    const { author, link } = await invite(realLife)
    const { page: friend, origin } = await openApp({ sameAs: author, build: 'web', origin: originOf('web') })
    // Opening the link anew loads the page again, so what the friend then sees must come from what
    // was stored.
    const openLink = () => friend.goto(origin + link.pathname + link.search)

    await openLink()
    await friend.getByRole('heading', { name: '邀请你参演「摆渡人」' }).waitFor()
    await tap(friend, '接受邀请')
    await tap(friend, '上传参演素材')
    await sendPhoto(friend, PHOTO)

    const first = await openReview(author, link)
    await first.getByRole('textbox', { name: '审核处理原因' }).fill(REASON)
    await tap(first, '要求重传')
    await first.getByText('待重传').first().waitFor()

    await openLink()
    await friend.getByText(REASON, { exact: true }).waitFor()
    await tap(friend, '上传参演素材')
    await friend.getByText(`作者要求重新上传：${REASON}`).waitFor()
    await sendPhoto(friend, BETTER_PHOTO)

    const second = await openReview(author, link)
    await tap(second, '通过参演')
    await second.getByText('已通过', { exact: true }).first().waitFor()
    await openLink()
    await friend.getByText('资料已通过').waitFor()

    const { notices } = (await author.service.call('GET', '/dev/casting')) as { notices: { text: string }[] }
    // The whole list is compared, in order: sent, asked for another, sent again, accepted. A
    // notice that is missing or comes twice fails the test too.
    expect(notices.map(({ text }) => text)).toEqual([
      expect.stringContaining('「摆渡人」收到了新的参演素材'),
      '贺青山请你重新上传参演素材',
      expect.stringContaining('「摆渡人」收到了新的参演素材'),
      '贺青山通过了你的参演资料',
    ])
  },
)

it('gives the right that a link holds to no other request', async () => {
  const { author, link } = await invite()
  const right = link.searchParams.get('capability') ?? ''
  // A link without this right would make the search below meaningless.
  expect(right).not.toBe('')
  const { page, context, origin } = await openApp({ sameAs: author, build: 'web', origin: originOf('web') })
  // Listening begins before the link is opened, so that the very first request is among them.
  const asked: Request[] = []
  context.on('request', (request) => asked.push(request))
  await page.goto(origin + link.pathname + link.search)
  await tap(page, '接受邀请')
  await tap(page, '上传参演素材')
  await page.getByRole('button', { name: '提交参演申请' }).waitFor()
  const referers = await Promise.all(asked.map(async (request) => (await request.allHeaders()).referer ?? ''))
  // At least one request must name the bare origin. Without this, a run in which no referer was
  // recorded would pass the check for the secret part as well.
  expect(referers).toContain(`${origin}/`)
  expect(referers.filter((referer) => referer.includes(right))).toEqual([])
})

// A browser sends a request again by itself when its connection breaks once. The server refuses the second answer to an
// invitation.
it('tells a friend what is true when the answers to what they do are lost', async () => {
  const { author, link } = await invite()
  const { page: friend, origin } = await openApp({ sameAs: author, build: 'web', origin: originOf('web') })
  // Without a number, answers are lost until the faults are cleared.
  const loseAnswers = (times?: number) =>
    author.service.fail({ path: '/api/v1/cast-invitations/*', method: 'POST', does: 'drop-answer', times })

  await friend.goto(origin + link.pathname + link.search)
  // One lost answer makes the browser ask again, and the repeated request is refused because the
  // first has already taken effect. The friend must still read that they have accepted.
  await loseAnswers(1)
  await tap(friend, '接受邀请')
  await friend.getByText('已接受邀请，请继续上传素材').waitFor()
  await tap(friend, '上传参演素材')
  await pickPhoto(friend, PHOTO)
  // Now the browser's own repetition fails as well, so the app can't know the outcome and has to
  // say so. When the faults are gone, a second tap must finish the same application.
  await loseAnswers()
  await tap(friend, '提交参演申请')
  await friend.getByText('素材已上传，请回查提交结果').waitFor()
  await author.service.clearFaults()
  await tap(friend, '提交参演申请')
  await friend.getByRole('heading', { name: '提交完成' }).waitFor()

  // Gives undefined for an unknown invitation, which then fails the comparison of its state.
  const read = async (id: string | null) => {
    const { invitations } = (await author.service.call('GET', '/dev/casting')) as { invitations: ListedInvitation[] }
    return invitations.find(({ invitationId }) => invitationId === id)
  }
  const path = (await read('invite-bookshop-new'))?.opensAt
  const { page: invitee } = await openApp({ as: 'heqingshan', sameAs: author, path })
  await invitee.getByRole('heading', { name: /^邀请你参演/ }).waitFor()
  await loseAnswers(1)
  await tap(invitee, '暂不参演')
  await invitee.getByText('已暂不参演').waitFor()
  // Both are read back, since declining one invitation must not touch the other that was accepted
  // earlier.
  expect(await read(link.searchParams.get('invitationId'))).toMatchObject({ state: 'accepted' })
  expect(await read('invite-bookshop-new')).toMatchObject({ state: 'rejected' })
})

it('keeps the photo that a friend has picked while their browser loads the page again, and no longer', async () => {
  const { author, link } = await invite()
  const { page: friend, origin } = await openApp({ sameAs: author, build: 'web', origin: originOf('web') })
  await friend.goto(origin + link.pathname + link.search)
  await tap(friend, '接受邀请')
  await tap(friend, '上传参演素材')
  // Looks through the caches of the page's origin; finding nothing gives undefined and so false.
  const isKept = () => friend.evaluate(async () => Boolean(await caches.match('/user-files/cast-material')))
  const pickAndReload = async () => {
    await pickPhoto(friend, PHOTO)
    await friend.getByText('已选择照片，可提交').waitFor()
    // Storing the photo takes a moment. A reload before it is done could lose what the test wants
    // to see again.
    await expect.poll(isKept).toBe(true)
    await friend.reload()
    await friend.getByRole('img', { name: '已选择的照片' }).waitFor()
  }
  await pickAndReload()
  // Leaving the page gives the photo up, and so does sending it further down; a reload is the only
  // thing it has to outlast.
  await tap(friend, '返回')
  await expect.poll(isKept).toBe(false)
  await tap(friend, '上传参演素材')
  await pickAndReload()
  await tap(friend, '提交参演申请')
  await friend.getByRole('heading', { name: '提交完成' }).waitFor()
  await expect.poll(isKept).toBe(false)
})

it('leaves an author where they are when their decision has arrived', async () => {
  const path = `/pages/cast/cast-review?assetId=${FILM}&invitationId=invite-village-photo`
  const { page } = await openApp({ as: 'heqingshan', path })
  const reason = page.getByRole('textbox', { name: '审核处理原因' })
  // Rounded, so that a fraction of a pixel doesn't count as a move.
  const placeOfReason = async () => Math.round((await reason.boundingBox())?.y ?? Number.NaN)
  await page.locator('.page-stack:not(.is-changing)').waitFor()
  await reason.fill(REASON)
  await reason.scrollIntoViewIfNeeded()
  // Noted after filling in the reason and scrolling to it, since both can move the field. The
  // message below shows that the page has read its data again, and the field must come to rest at
  // the same height.
  const place = await placeOfReason()
  await tap(page, '婉拒')
  await page.getByText('已重新读取最新参演状态').waitFor()
  await expect.poll(placeOfReason).toBe(place)
})

it('leaves the invitation by its back button also while the ways of inviting are open, and never comes round to it', async () => {
  const { page } = await openApp({ as: 'heqingshan', path: `/pages/cast/role-invite?assetId=${FILM}&roleId=孙女` })
  await tap(page, '邀请好友')
  await tap(page, '邀请微信好友')
  await page.getByText('分享至').waitFor()
  // Going back once closes only the sheet on top; the choice of ways to invite has to be there
  // still.
  await page.goBack()
  await page.getByText('分享至').waitFor({ state: 'hidden' })
  await page.getByText('选择邀请方式').waitFor()
  await tap(page, '返回')
  await page.getByRole('heading', { name: '我的参演角色' }).waitFor()
  // While pages change, both of them may have a back button, so the second tap waits until the
  // change is over.
  await page.locator('.page-stack:not(.is-changing)').waitFor()
  await tap(page, '返回')
  await expect.poll(() => page.url()).toContain('/pages/me/mine-home')
})

// Each row holds the page to start from, the heading of the one between and the tab at the end.
it.each([
  [`/pages/cast/cast-review?assetId=${FILM}&invitationId=invite-village-photo`, '角色管理', 'me/mine-home'],
  ['/pages/cast/cast-applications', '我的参演角色', 'me/mine-home'],
  ['/pages/cast/cast-upload', '我的参演角色', 'me/mine-home'],
  ['/pages/cast/cast-accept', '下载Tavlo', 'consume/home'],
])('leads back to a tab from %s, also when nothing is below it', async (path, between, tab) => {
  const { page } = await openApp({ as: 'heqingshan', path })
  const back = () => page.locator('.page-stack:not(.is-changing)').getByRole('button', { name: '返回' }).last().tap()
  await back()
  await page.getByRole('heading', { name: between, exact: true }).first().waitFor()
  await back()
  // The pattern ends with the tab's name, so an address with anything after it doesn't pass.
  await expect.poll(() => page.url()).toMatch(new RegExp(`#/pages/${tab}$`))
})
