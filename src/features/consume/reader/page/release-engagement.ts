/*
 * Keeps the reader's marks on a published story, favourite and wish, and changes them on request.
 * A toggle first turns away what can't be done, such as a sample or a missing sign-in, then fixes
 * the wanted state and passes a sending function to `change`. That loads the marks if they aren't
 * known yet, sends the request and tells what went wrong. Answers are written into `marks` only
 * while the same source is open under the same session.
 */
import { shallowReactive } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { hasConsumerSession, offerSignIn } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { withQuery } from '@/lib/query'
import { titleInMarks } from '@/lib/work-title'
import { showToast } from '@/platform/messages'
import { waysFromHere, type PageWays } from '@/platform/page-host'
import { setFavorite } from '../../content/engagement-calls'
import { fetchNovelReleaseDetail } from '../../content/fetch-novel-release-detail'
import type { PublicContentCard } from '../../content/public-content-card'
import { decodeWishStatus, wishErrorResult, type WishResult } from '../../content/wish-status'
import type { ReaderSource } from '../reader-source'
import type { ReaderCore } from './reader-core'

type Release = Extract<ReaderSource, { kind: 'release' }>

/**
 * The busy flags are left out on purpose of this set: `forget` copies it over the marks, and a
 * request that is still running keeps its flag.
 */
const NOTHING_KNOWN = {
  card: null as PublicContentCard | null,
  wordCount: undefined as number | undefined,
  wished: false,
  favorited: false,
  isLoaded: false,
}

/**
 * Errors thrown by the request or the decoding become a result, so callers only have to look at
 * `ok`.
 */
async function setWish({ releaseId, token }: Release, enabled: boolean): Promise<WishResult> {
  try {
    const path = withQuery('/api/v1/wishes', { t: token?.trim() })
    const body = JSON.stringify({ releaseId, enabled })
    return decodeWishStatus((await getConsumerApiClient().request(path, { method: 'POST', body })).data)
  } catch (error) {
    return wishErrorResult(error, '许愿修改结果未知，请回查')
  }
}

/** What somebody has to do with a published story besides reading it: they keep it, or wish it were a drama. */
export function createReleaseEngagement(core: ReaderCore, isSample: () => boolean) {
  const marks = shallowReactive({ ...NOTHING_KNOWN, wishBusy: false, favoriteBusy: false })

  const release = (): Release | null => (core.story.source?.kind === 'release' ? core.story.source : null)

  async function load(): Promise<boolean> {
    const source = release()
    if (!source) return false
    const isStillOwn = captureSessionCurrency()
    const result = await fetchNovelReleaseDetail(source.releaseId, source.token, { includeOwnerAvatar: true })
    // Sources are compared as objects, so a story that was opened anew with another source object
    // makes this answer outdated, even with the same release id.
    if (!result.ok || !core.isLoaded() || !isStillOwn() || core.story.source !== source) return false
    const { card, wordCount, engagement } = result.data
    marks.card = card
    marks.wordCount = wordCount
    // Without a viewer in the answer, both marks are off.
    marks.wished = engagement.viewer?.wished ?? false
    marks.favorited = engagement.viewer?.favorited ?? false
    marks.isLoaded = true
    return true
  }

  /**
   * The wanted state is fixed before anything is asked: the answer may show that it is so already. `send` gives what went wrong,
   * if anything did.
   */
  async function change(
    busy: 'wishBusy' | 'favoriteBusy',
    send: (source: Release, toast: PageWays['toast']) => Promise<string | undefined>,
    loadFailure: string,
  ): Promise<void> {
    const source = release()
    if (!source) return
    // Both are taken before the first wait, while the page and the session are still those of the
    // tap.
    const [isCurrent, { toast }] = [isStillOpen(source), waysFromHere()]
    const deed = async (): Promise<string | undefined> => {
      const isKnown = marks.isLoaded || (await load())
      // Once the story or the person has changed, nothing is sent and no failure is told, even if
      // loading the marks was what failed.
      if (!isCurrent()) return undefined
      return isKnown ? send(source, toast) : loadFailure
    }
    marks[busy] = true
    await tellFailure(titleInMarks(core.story.session?.title || '故事'), deed())
    marks[busy] = false
  }

  const isStillOpen = (source: Release): (() => boolean) => {
    const isStillOwn = captureSessionCurrency()
    return () => isStillOwn() && core.story.source === source
  }

  async function toggleFavorite(): Promise<void> {
    if (marks.favoriteBusy) return
    if (!release()) return void showToast({ text: '发布后才能收藏' })
    if (isSample()) return void showToast({ text: '该画布仅用于只读预览，不能收藏' })
    if (!hasConsumerSession()) return offerSignIn('登录后可以收藏这个故事')
    // If the marks aren't loaded, `favorited` is false and this is true. Should the load then show
    // that the story is a favourite already, true is still sent, and the tap doesn't remove it.
    const enabled = !marks.favorited
    const send = async (source: Release, toast: PageWays['toast']): Promise<string | undefined> => {
      const isCurrent = isStillOpen(source)
      const result = await setFavorite({ releaseId: source.releaseId, enabled, token: source.token })
      if (!result.ok) return result.message
      if (result.data.releaseId !== source.releaseId) return '收藏结果不匹配，请重试'
      // The server has made the change by now; only the marks and the message are left alone, as
      // they would concern another story or person.
      if (!isCurrent()) return undefined
      marks.favorited = result.data.state === 'enabled'
      toast({ text: marks.favorited ? '已收藏' : '已取消收藏' })
      return undefined
    }
    await change('favoriteBusy', send, '收藏状态加载失败，请重试')
  }

  async function toggleWish(): Promise<void> {
    // A wish also waits for `favoriteBusy`, which is set during the first load as well, and for a
    // chapter that is being fetched.
    if (marks.wishBusy || marks.favoriteBusy || core.story.openPending) return
    if (isSample()) return void showToast({ text: '该画布仅用于只读预览，不能许愿' })
    if (!release()) return void showToast({ text: '发布后才能许愿' })
    if (!hasConsumerSession()) return offerSignIn('登录后可以许愿成剧')
    const enabled = !marks.wished
    const send = async (source: Release, toast: PageWays['toast']): Promise<string | undefined> => {
      const isCurrent = isStillOpen(source)
      const result = await setWish(source, enabled)
      if (!result.ok) return result.message
      if (result.data.releaseId !== source.releaseId) return '许愿结果不匹配，请重试'
      if (!isCurrent()) return undefined
      // The mark follows the state in the answer, not the one that was asked for.
      marks.wished = result.data.wished
      toast({ text: marks.wished ? `已许愿（${result.data.wishCount} 人）` : '已取消许愿' })
      return undefined
    }
    await change('wishBusy', send, '许愿状态加载失败，请重试')
  }

  return {
    marks,
    toggleFavorite,
    toggleWish,
    /** With a story's text, which doesn't wait for it. */
    async loadWithStory(): Promise<void> {
      if (!release()) return
      // This one flag holds back both toggles during the load, so a tap can't start a second load
      // beside it.
      marks.favoriteBusy = true
      await load()
      marks.favoriteBusy = false
    },
    load,
    /** Marks belong to a person. */
    forget: () => void Object.assign(marks, NOTHING_KNOWN),
  }
}
