/*
 * Checks that somebody who starts an action and leaves its page still hears that it failed. A
 * table describes how to open each page, when it is ready, how to begin and what the message must
 * contain. One shared test runs them all: it opens the page, makes the server refuse writes,
 * begins, closes at once and waits for the toast.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { poseAlbum } from '../../tests/support/album'
import { openCreationPhone, type CreationPhone } from '../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../tests/support/page-setup'
import { useRoleInvitePage } from './cast/inviting/use-role-invite-page'
import { useInvitePage } from './create/interviews/author/use-invite-page'
import { useSelfInterviewPage } from './create/interviews/self/use-self-interview-page'
import { useNovelEditor } from './create/publishing/novel-editor/use-novel-editor'
import { useStoryInfoPage } from './create/publishing/story-info/use-story-info-page'
import { useFeedbackForm } from './support/help/use-feedback-form'

let phone: CreationPhone
beforeEach(async () => void (phone = await openCreationPhone('talk', 'heqingshan')))
// The toast lives in a shared module state, so one left standing could be mistaken for the next
// test's result.
afterEach(() => {
  closePageSetups()
  phone.close()
  messages.hideToast()
})

/**
 * One row of the table. open returns without waiting, so pages that load first report through
 * isReady when begin may be called.
 */
interface Deed {
  /** Opens its page. */
  open(): { close(): void; isReady(): boolean; begin(): unknown }
  /**
   * Compared with toContain, so a fragment is enough; some entries start at the closing title mark
   * and leave the title open.
   */
  says: string
  /** Who does it, unless it is an author with many works. */
  as?: string
}

const DEEDS: Record<string, Deed> = {
  'inviting somebody to act': {
    open() {
      const query = { assetId: 'asset-promo-village', roleId: '孙女' }
      const { result: page, close } = openPageSetup(() => useRoleInvitePage(() => undefined), query)
      return { close, isReady: () => page.invitation.canInvite.value, begin: page.inviteWechat }
    },
    says: '「孙女」的参演邀请：邀请创建失败，请核对视频状态后重试。',
  },
  'inviting somebody to an interview': {
    open() {
      const { result: page, close } = openPageSetup(useInvitePage, { interviewId: 'interview-umbrella' })
      return { close, isReady: () => page.view.value.phase === 'ready', begin: page.send }
    },
    says: '《外婆的红雨伞》：发送失败',
    as: 'linwan',
  },
  "answering in an interview of one's own": {
    open() {
      const query = { interviewId: 'interview-umbrella' }
      const { result, close } = openPageSetup(useSelfInterviewPage, query)
      const { view, controller } = result
      // The answer is written and confirmed before it is submitted, all in one go, so the page can
      // be closed right after.
      function begin() {
        controller.edit('是外公从供销社换来的。')
        controller.confirm(true)
        return controller.submit()
      }
      return { close, isReady: () => view.value.interview !== null, begin }
    },
    says: '《外婆的红雨伞》：本次未能提交，请核对采访状态与回答后重试。',
    as: 'linwan',
  },
  'handing in a story': {
    open() {
      const { result: page, close } = openPageSetup(useStoryInfoPage, { assetId: 'novel-sample-adopted' })
      return { close, isReady: () => !page.view.value.loading, begin: page.submit }
    },
    says: '》：提交审核没有完成，请重新进入查看',
  },
  'giving a story another cover': {
    open() {
      const { result: page, close } = openPageSetup(useStoryInfoPage, { assetId: 'novel-sample-adopted' })
      const { view, cover, picker } = page
      poseAlbum()
      // Runs in the background because open can't wait. The steps depend on each other: the story
      // must have loaded before its title is emptied, and the picker must be open before a picture
      // is chosen. The emptied title is why the message speaks of 《未命名故事》.
      void vi
        .waitFor(() => expect(view.value.loading).toBe(false))
        .then(() => page.edit({ title: '' }))
        .then(cover.uploadCover)
        .then(() => picker.choose('album'))
      // Ready means that the chosen picture has reached the preview, so what remains for begin is
      // the confirmation that uploads it.
      return { close, isReady: () => picker.state.value?.phase === 'preview', begin: picker.confirm }
    },
    says: '《未命名故事》：封面上传未完成，请检查网络后重试',
  },
  'saving a story': {
    open() {
      const { result: page, close } = openPageSetup(useNovelEditor, { novelId: 'novel-sample-early' })
      return { close, isReady: () => !page.view.value.hydrating, begin: page.save }
    },
    says: '》：保存失败，请稍后重试',
  },
  'writing to the support': {
    open() {
      // Nothing has to load here, so the form is filled at once and counts as ready.
      const { result: page, close } = openPageSetup(() => useFeedbackForm(() => undefined))
      Object.assign(page.form, { description: '看不了', contact: '13800010001' })
      return { close, isReady: () => true, begin: page.submit }
    },
    says: '意见反馈：',
  },
}

it.each(Object.entries(DEEDS))('tells whoever has left the page that it failed: %s', async (_name, deed) => {
  if (deed.as) await phone.signInAs(deed.as)
  const page = deed.open()
  await vi.waitFor(() => expect(page.isReady()).toBe(true))
  for (const method of ['POST', 'PATCH', 'PUT']) {
    await phone.call('/dev/faults', { path: '/api/*', method, does: 'refuse', status: 422 })
  }
  // Not awaited on purpose: the page has to close while the action is still running, or the
  // failure would be told on the page itself.
  void page.begin()
  page.close()
  await vi.waitFor(() => expect(messages.state.toast?.text).toContain(deed.says))
})
