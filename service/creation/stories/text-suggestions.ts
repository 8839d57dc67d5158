/*
 * Suggests titles, summaries, tags and invitations by filling fixed sentences with words from the
 * title, chapter names and summary. A request names a kind, IDEAS picks the function for it, and
 * each idea goes out with its reason and the AI mark. If the request names one of the account's
 * own manuscripts, that manuscript supplies what the request leaves out, and its version guards
 * against suggestions for a text that has changed since.
 */
import { setTimeout as pause } from 'node:timers/promises'
import * as v from 'valibot'
import type { generationSourceSchema } from '@/features/create/stories/novel/novel-records'
import { WORK_FIELD_PATHS } from '@/features/create/stories/text-suggestion'
import { lenient } from '@/lib/decode'
import { Refusal, success, type Reply } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, type CreationCall } from '../creation-call'
import { inManuscript } from './inbox'
import type { Manuscript } from './manuscript'
import { manuscriptsOf } from './manuscripts'
import { hashOf } from './story-world'

/**
 * Multiplied by the world's pace, so a pace of 0.1 makes it 150 ms.
 */
const THINKING_TAKES_MS = 1500
/** Says who has written a text, as the law wants it. */
const MARK = '由 AI 生成'

/**
 * Changes as soon as one of these fields does. Hashing them as an array keeps their borders, so
 * text moved from the title to the intro gives another version.
 */
const sourceVersionOf = ({ assetId, draftSequence, title, authorName, tags, intro }: Manuscript): string =>
  hashOf([assetId, draftSequence, title, authorName, tags, intro])

interface Material {
  title: string
  /** The names of its chapters. */
  chapters: readonly string[]
  summary: string
}

/** Who and what a title such as "外婆的红伞" is about. */
function subjectsOf({ title }: Material): { who: string; thing: string } {
  // "外婆的红伞" gives 外婆 and 红伞. Only the first two pieces are used, so anything after a second 的 is
  // dropped. Without a 的 the whole title becomes the thing, and who is 那个人.
  const [who = '', thing = ''] = title.split('的')
  return thing ? { who, thing } : { who: '那个人', thing: title || '这个故事' }
}

type Idea = readonly [text: string, reason: string]

function thinkOfTitles(material: Material): Idea[] {
  const { who, thing } = subjectsOf(material)
  return [
    [`${thing}还在`, `${thing}从第一章留到最后一章`],
    [`${who}没说出口的话`, '整个故事都在听懂这句话'],
    [`往${who}那边偏一点`, '取自结尾的那个动作'],
  ]
}

function thinkOfSummaries(material: Material): Idea[] {
  const { who, thing } = subjectsOf(material)
  // With one chapter both names are the same; with none, as for anything but a known story, the
  // defaults stand in.
  const [first = '开头', last = '结尾'] = [material.chapters[0], material.chapters.at(-1)]
  return [
    [`${thing}还在，${who}没说出口的话，也就一直在等一个人来听。`, '一句话讲完，留一点悬念'],
    [`从“${first}”到“${last}”，写的是${who}，也是后来才听懂的自己。`, '告诉读者故事怎样走'],
    [`如果你也有一句没来得及说的话，可以从${thing}读起。`, '直接对读者说话'],
  ]
}

const thinkOfTags = (): Idea[] => [
  ['亲情', '家人是故事的中心'],
  ['年代', '写的是从前的日子'],
  ['治愈', '结尾是和解'],
]

/** The role stands in the summary: "邀请参演「外婆」角色". */
function thinkOfInvitations({ title, summary }: Material): Idea[] {
  // Takes what stands between the first 「 and the last 」 of a line, so "邀请参演「外婆」角色" gives 外婆.
  const role = /「(.+)」/.exec(summary)?.[1] ?? '这个角色'
  return [[`「${role}」一直空着，等一个懂的人。来${title}里，演给大家看吧！`, '直接对朋友说话']]
}

/**
 * The type demands an entry for each field of WORK_FIELD_PATHS, and the keys are also the kinds
 * that orderSchema accepts, so a new kind needs only its line here.
 */
const IDEAS: Readonly<Record<keyof typeof WORK_FIELD_PATHS | 'share-copy', (material: Material) => Idea[]>> = {
  'novel-title': thinkOfTitles,
  'drama-title': thinkOfTitles,
  'drama-tags': thinkOfTags,
  'novel-synopsis': thinkOfSummaries,
  'drama-synopsis': thinkOfSummaries,
  'episode-synopsis': thinkOfSummaries,
  'ceremony-words': thinkOfSummaries,
  'curtain-thanks': thinkOfSummaries,
  'share-copy': thinkOfInvitations,
}

const orderSchema = v.object({
  kind: v.picklist(Object.keys(IDEAS) as (keyof typeof IDEAS)[]),
  sourceAssetId: v.optional(v.string(), ''),
  expectedSourceVersion: v.optional(v.string()),
  metadata: lenient(v.object({ title: v.optional(v.string()), summary: v.optional(v.string()) })),
})

/** A story is known here; of anything else only what the request says. */
async function answerSuggestions({ body, creation, account }: CreationCall): Promise<Response> {
  const order = v.safeParse(orderSchema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { kind, sourceAssetId, expectedSourceVersion, metadata } = order.output
  const findStory = () => manuscriptsOf(creation, account.userId).find(({ assetId }) => assetId === sourceAssetId)
  const story = findStory()
  const sourceVersion = story && sourceVersionOf(story)
  // Without a known story sourceVersion is undefined, so a request that expects a version is
  // refused then too. A request that expects none passes.
  if (expectedSourceVersion && expectedSourceVersion !== sourceVersion)
    throw new Refusal(409, 'source_version_conflict')
  await pause(THINKING_TAKES_MS * creation.pace)
  // An empty title in the request also falls back to the story's, which ?? wouldn't do.
  const title = metadata?.title || story?.title || ''
  const chapters = story?.chapters.map((chapter) => chapter.title) ?? []
  const ideas = IDEAS[kind]({ title, chapters, summary: metadata?.summary ?? '' })
  const items = ideas.map(([text, reason]) => ({ text, reason, disclosureMark: MARK }))
  return success({ items, sourceVersion, disclosureMark: MARK })
}

/**
 * The first route hands out the version that a client can send back as expectedSourceVersion with
 * its order for suggestions.
 */
export const suggestionRoutes: Routes = {
  'GET /api/v1/ai/novels/:novelId/generation-source': inManuscript((_call, manuscript) =>
    success<Reply<typeof generationSourceSchema>>({
      sourceVersion: sourceVersionOf(manuscript),
      metadataRevision: manuscript.metadataRevision,
    }),
  ),
  'POST /api/v1/ai/text-suggestions': inCreation(answerSuggestions),
}
