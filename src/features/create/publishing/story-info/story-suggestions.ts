/*
 * Asks an AI service for titles and introductions and puts the one the creator picks into the
 * form. Both kinds run through `ask`, which keeps out parallel requests and silences abandoned
 * ones, and both lists carry in `madeFor` the fingerprint of the page they were made for. `choose`
 * compares that fingerprint with the page, then the versions with the server, before a text
 * reaches `core.edit`. Titles need the page saved first, because the service is told a revision;
 * introductions come from what is already saved.
 */
import { computed, shallowRef, type ShallowRef } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { showToast } from '@/platform/messages'
import { fetchGenerationSource } from '../../stories/novel/novel-client'
import { requestTextSuggestions } from '../../stories/novel/request-text-suggestions'
import { suggestNovelTitles, type NovelTitle } from '../../stories/novel/suggest-novel-titles'
import type { StoryInfoCore } from './story-info-core'
import type { StoryInfoReading } from './story-info-reading'
import type { StorySaving } from './story-info-saving'

interface SuggestionParts {
  reading: StoryInfoReading
  saving: StorySaving
  /** An earlier cover whose answer was lost is looked for before the story is saved. */
  settleCover(action: string): Promise<boolean>
}

/** Texts of the AI service, for the story as it stood then. */
interface Suggestions {
  texts: readonly NovelTitle[]
  madeFor: string
}

const NONE: Suggestions = { texts: [], madeFor: '' }
const OUTDATED_TITLES = '故事资料已变化，请重新推荐故事名'
const OUTDATED_INTROS = '故事资料已变化，请重新推荐简介'

/** Names and introductions to choose from. None gets into a story that has changed since it was made. */
export function createStorySuggestions(core: StoryInfoCore, { reading, saving, settleCover }: SuggestionParts) {
  const { state, route } = core
  const titles = shallowRef(NONE)
  const intros = shallowRef(NONE)
  const isAskingTitles = shallowRef(false)
  const isAskingIntros = shallowRef(false)
  let request = new AbortController()
  /** Of quick taps the last one counts. */
  let choices = 0

  /** One request of a kind at a time. A request that was given up says nothing more. */
  async function ask(
    isAsking: ShallowRef<boolean>,
    list: ShallowRef<Suggestions>,
    failure: string,
    find: (signal: AbortSignal, isLive: () => boolean) => Promise<void>,
  ): Promise<void> {
    if (isAsking.value || !core.canAct()) return
    // Read once, because `abort` swaps `request` for a new controller: a later read would tie this
    // call to the signal of the next one.
    const { signal } = request
    const isCurrent = core.capture()
    const isLive = (): boolean => !signal.aborted && isCurrent()
    isAsking.value = true
    list.value = NONE
    try {
      if (await reading.isUpToDate()) await find(signal, isLive)
    } catch {
      if (isLive()) core.notify(failure)
    }
    // After an abort the flag may already belong to a newer request. Clearing it here would let
    // another one start beside that.
    if (!signal.aborted) isAsking.value = false
  }

  async function findTitles(signal: AbortSignal, isLive: () => boolean): Promise<void> {
    if (!isLive() || !(await settleCover('推荐故事名')) || !isLive()) return
    if (!(await saving.ensureSaved()) || !isLive()) return
    // Taken after the save, which moves `state.revision`: the order has to name the revision that
    // was just written.
    const madeFor = core.fingerprint()
    const order = { novelId: route.assetId, expectedMetadataRevision: state.revision, signal }
    const result = await suggestNovelTitles(order)
    if (!isLive()) return
    if (madeFor !== core.fingerprint()) return core.notify(OUTDATED_TITLES)
    if (result.ok) {
      titles.value = { texts: result.data, madeFor }
      if (result.data.length === 0) core.notify('暂时没有可用的候选故事名，请稍后重试')
    } else if (result.kind === 'version_conflict') {
      await reading.catchUp()
      if (isLive()) core.notify('你的修改已保留，请再试一次')
    } else core.notify(chineseTextOr(result.message, TITLES_FAILED))
  }

  /** Made of the saved story, not of the fields. */
  async function findIntros(signal: AbortSignal, isLive: () => boolean): Promise<void> {
    if (!isLive()) return
    const madeFor = core.fingerprint()
    const source = await fetchGenerationSource(route.assetId, signal)
    if (!isLive()) return
    // A function, because it is asked twice: `source` stays as it was fetched, while the page may
    // be edited or synced during the second request.
    const isOutdated = (): boolean => source.metadataRevision !== state.revision || madeFor !== core.fingerprint()
    if (isOutdated()) return core.notify(OUTDATED_INTROS)
    const { sourceVersion } = source
    const result = await requestTextSuggestions({
      kind: 'novel-synopsis',
      sourceAssetId: route.assetId,
      requireRealProvider: true,
      expectedSourceVersion: sourceVersion,
      signal,
    })
    if (!isLive()) return
    if (isOutdated()) return core.notify(OUTDATED_INTROS)
    if (!result.ok) return core.notify(chineseTextOr(result.message, INTROS_FAILED))
    // The version goes with every text, since `choose` later compares it with the server's.
    intros.value = { texts: result.items.map((item) => ({ ...item, sourceVersion })), madeFor }
  }

  /** Gives the text if the story is still the one that it was made for, also on the server. */
  async function choose(
    list: ShallowRef<Suggestions>,
    text: string,
    messages: { outdated: string; changed: string; unchecked: string },
  ): Promise<NovelTitle | undefined> {
    choices += 1
    // `writes` is copied as a number, so a save that starts meanwhile shows. With two quick taps
    // the first holds 1 and the second raises `choices` to 2: the first then ends without a word
    // after its fetch.
    const [own, { texts, madeFor }, { writes }, isSamePage] = [choices, list.value, core, core.capture()]
    const isCurrent = (): boolean =>
      isSamePage() && own === choices && writes === core.writes && madeFor === core.fingerprint()
    const chosen = texts.find((one) => one.text === text)
    if (!chosen || !isCurrent()) {
      list.value = NONE
      return void core.notify(messages.outdated)
    }
    // A failed check becomes null. The list is kept in that case, so the same text can be tapped
    // again.
    const source = await fetchGenerationSource(route.assetId).catch(() => null)
    if (!isCurrent()) return undefined
    if (!source) return void core.notify(messages.unchecked)
    if (source.sourceVersion === chosen.sourceVersion && source.metadataRevision === state.revision) return chosen
    list.value = NONE
    core.notify(messages.changed)
    // Not awaited: `catchUp` marks the page as behind before it first waits, so the next write
    // syncs first in any case.
    void reading.catchUp()
    return undefined
  }

  return {
    titles: computed(() => titles.value.texts),
    /** Gone as soon as anything on the page differs, and back when it is as it was. */
    intros: computed(() => (intros.value.madeFor === core.fingerprint() ? intros.value.texts : [])),
    isAskingTitles,
    isAskingIntros,
    suggestTitles: () => ask(isAskingTitles, titles, TITLES_FAILED, findTitles),
    suggestIntros: () => ask(isAskingIntros, intros, INTROS_FAILED, findIntros),
    async chooseTitle(text: string): Promise<void> {
      const chosen = await choose(titles, text, {
        outdated: OUTDATED_TITLES,
        changed: '故事内容已变化，请再点一次 AI 推荐',
        unchecked: '暂时无法核对故事名来源，请稍后重试',
      })
      const title = chosen?.text.trim() ?? ''
      if (!chosen) return
      if (title.length < 2 || title.length > 14) return void showToast({ text: '故事名需为 2-14 个字' })
      core.edit({ title })
      // The edit has just changed the fingerprint. Without the new stamp the other titles would
      // count as outdated, and the creator couldn't change their mind.
      titles.value = { ...titles.value, madeFor: core.fingerprint() }
    },
    async chooseIntro(text: string): Promise<void> {
      const chosen = await choose(intros, text, {
        outdated: OUTDATED_INTROS,
        changed: OUTDATED_INTROS,
        unchecked: '暂时无法核对故事资料，请稍后重试',
      })
      if (!chosen) return
      core.edit({ intro: chosen.text })
      intros.value = { ...intros.value, madeFor: core.fingerprint() }
    },
    forgetTitles: (): void => void (titles.value = NONE),
    forget(): void {
      titles.value = NONE
      intros.value = NONE
    },
    abort(): void {
      // The old signal is aborted before it is replaced. The flags are cleared here because `ask`
      // leaves them alone after an abort.
      request.abort()
      request = new AbortController()
      isAskingTitles.value = false
      isAskingIntros.value = false
    },
  }
}

const TITLES_FAILED = '故事名推荐暂未完成，请稍后重试'
const INTROS_FAILED = '简介推荐暂未完成，请稍后重试'
