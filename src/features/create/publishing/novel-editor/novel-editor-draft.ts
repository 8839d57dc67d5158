/** What the editor and its pages for title and pen name hand to each other. It ends with the app. */
export interface NovelEditorDraft {
  readonly novelId: string
  /** The revision of the story's details that the editor last knew. */
  readonly serverVersion: number
  readonly meta: Readonly<{ title: string; authorName: string; tags: readonly string[] }>
  readonly outlineId: string
}

type Change = Partial<NovelEditorDraft['meta'] & Pick<NovelEditorDraft, 'serverVersion'>>

const DEFAULT_OUTLINE_ID = 'grandma-call'

let kept: NovelEditorDraft | null = null

export function saveNovelEditorDraft(draft: NovelEditorDraft): void {
  kept = { ...draft, outlineId: draft.outlineId || DEFAULT_OUTLINE_ID }
}

/** Null when no editor has been open since the app started. */
export const readNovelEditorDraft = (): NovelEditorDraft | null => kept

/** Changes what is given, and gives the result. Without a draft nothing happens. */
export function updateNovelEditorDraft({ serverVersion, ...meta }: Change): NovelEditorDraft | null {
  if (!kept) return null
  kept = { ...kept, meta: { ...kept.meta, ...meta }, serverVersion: serverVersion ?? kept.serverVersion }
  return kept
}
