/*
 * Loads one outline for its page and takes the next step from it. The query names a story, whose
 * card is found in the chat's story meta, or an outline record, and either becomes a view with at
 * most one of its two outlines set. `goOn` then leads on to where the record points, to the
 * finished story or to the progress page, and asks about price and consent first if the story has
 * yet to be ordered. Answers that come after the page has closed or the session has changed are
 * dropped.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { decode } from '@/lib/decode'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { withQuery } from '@/lib/query'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { showToast } from '@/platform/messages'
import { goBackOrSwitchTab, openPage, switchTab, usePageWays } from '@/platform/page-host'
import { costHintOf, fetchModelQuote } from '../../billing/model-quote'
import { createCreationChatApi } from '../../chat/api/create-creation-chat-api'
import { createStoryInboxApi } from '../inbox/story-inbox-api'
import { giveStoryOrder, wantsStoryWritten } from '../story-order'
import { fetchOutline } from './fetch-outline'
import { resolveOutlinePrimaryAction } from './outline-action'
import type { OutlineRecord } from './outline-record'
import { findStoryOutline, storyMetaSchema, type StoryCardOutline } from './story-card-outlines'

interface OutlineView {
  loadState: 'loading' | 'ready' | 'miss' | 'error'
  outline: StoryCardOutline | null
  legacyOutline: OutlineRecord | null
}

/**
 * Builds a whole view each time, so a state such as 'loading' or 'miss' can't carry along an
 * outline from before.
 */
const shown = (loadState: OutlineView['loadState'], found: Partial<OutlineView> = {}): OutlineView => ({
  loadState,
  outline: null,
  legacyOutline: null,
  ...found,
})

async function readStoryCard(storyId: string): Promise<OutlineView> {
  // Covers the request and the decoding alike: a card without a readable `createdAt` ends as
  // 'error', while a story that has no card is a 'miss'.
  try {
    const meta = decode(storyMetaSchema, await createCreationChatApi().fetchStoryMeta())
    const outline = findStoryOutline(meta, storyId)
    return outline ? shown('ready', { outline }) : shown('miss')
  } catch {
    return shown('error')
  }
}

async function readRecord(outlineId: string): Promise<OutlineView> {
  const result = await fetchOutline(outlineId)
  if (result.ok) return shown('ready', { legacyOutline: result.data })
  return shown(result.kind === 'not_found' ? 'miss' : 'error')
}

/** The page of one outline: that of a story in the chat, or a record of its own. Call it in the page's setup. */
export function useOutlinePage() {
  const ways = usePageWays()
  const view = shallowRef(shown('loading'))
  // Kept apart from the view, so that `load` can be called again for the same outline without a
  // query.
  const source = { storyId: '', outlineId: '' }
  const requests = createLatestRequestRunner()
  // `requests` covers only the loads. What is asked through `ask` looks at this flag once the
  // answer is there.
  let isOver = false
  onScopeDispose(() => {
    isOver = true
    requests.abort()
  })

  async function load(): Promise<void> {
    const { storyId, outlineId } = source
    const isSameSession = captureSessionCurrency()
    view.value = shown('loading')
    // The story goes first when both ids are given. A load that is no longer the current one, or
    // that began under another session, leaves the view alone.
    const { current, value } = await requests.run(() => (storyId ? readStoryCard(storyId) : readRecord(outlineId)))
    if (current && isSameSession()) view.value = value
  }

  const back = (): void => void goBackOrSwitchTab(CREATE_TAB)

  /** The next step waits for an answer. */
  const isBusy = shallowRef(false)

  /** What is asked counts as long as the page is open, for the same person. Nothing else can be asked meanwhile. */
  async function ask<Answer>(question: () => Promise<Answer>): Promise<{ answer: Answer } | null> {
    // null stands for a question that wasn't put or whose answer no longer counts. The answer is
    // wrapped so that a plain false can be told from that.
    if (isBusy.value) return null
    isBusy.value = true
    const isSameSession = captureSessionCurrency()
    // The flag is cleared even if the question throws, or the next step would stay locked; the
    // error still goes on to the caller.
    const answer = await question().finally(() => (isBusy.value = false))
    return isOver || !isSameSession() ? null : { answer }
  }

  /** An adopted story goes on with its details; any other is found among all of them. */
  async function openStory(assetId: string, storyId: string): Promise<void> {
    const asked = await ask(() => createStoryInboxApi().getConfirmation(assetId))
    if (!asked) return
    // A confirmation that couldn't be read counts as not adopted, so the story can still be
    // reached through the list.
    const isAdopted = asked.answer.ok && asked.answer.data.state === 'confirmed'
    if (isAdopted) void ways.open('/pages/create/story-info-editor', { assetId, storyId })
    else void ways.open('/pages/create/my-stories', { assetId })
  }

  async function order(storyId: string): Promise<boolean> {
    // The quote comes first, since its cost is part of the question. The page may have been left
    // during that wait, so this is checked before the question is put.
    const quote = await ask(() => fetchModelQuote('creation.novel.generate'))
    const isWanted = quote && ways.isHere() && (await ask(() => wantsStoryWritten(costHintOf(quote.answer))))
    // A no arrives as { answer: false }, which is truthy itself, so the answer inside has to be
    // looked at too.
    if (!isWanted || !isWanted.answer) return false
    // The order is laid down before `goOn` opens the next page, which can then take it by
    // `storyId`.
    giveStoryOrder(storyId)
    return true
  }

  return {
    view,
    load,
    back,
    open(query: Readonly<Record<string, string>>): void {
      // Both ids are set on every call, so none is left from an earlier query, and an id of blanks
      // counts as missing.
      source.storyId = query.storyId?.trim() ?? ''
      source.outlineId = query.outlineId?.trim() ?? ''
      if (source.storyId || source.outlineId) return void load()
      showToast({ text: '请从我的大纲打开' })
      back()
    },
    returnToCreation: (): void => void switchTab(CREATE_TAB),
    isBusy,
    /** The one next step. */
    async goOn(): Promise<void> {
      const { outline, legacyOutline } = view.value
      if (legacyOutline) return void openPage(resolveOutlinePrimaryAction(legacyOutline).url)
      if (!outline) return
      const { storyId, title, generatedAssetId, tab, generateAction } = outline
      if (tab === 'ready' && generatedAssetId) return openStory(generatedAssetId, storyId)
      // Only 'generate' needs an order, and a refusal ends here. 'generating' and 'blocked' go
      // straight to the progress page without a question.
      if (generateAction === 'generate' && !(await order(storyId))) return
      void ways.open(withQuery('/pages/create/novel-generating', { storyId, title: title.trim() }))
    },
  }
}
