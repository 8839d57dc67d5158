import { withQuery } from '@/lib/query'

export const NOVEL_EDITOR = '/pages/create/novel-editor'

/** The editor of one story; without an id, of the one that its teller works on now. */
export const novelEditorRoute = (novelId = '', visualSeed = false): string =>
  withQuery(NOVEL_EDITOR, { novelId, visualSeed: visualSeed ? '1' : '' })

export const visualSeedEditorRoute = (visualSeed: boolean): string => novelEditorRoute('', visualSeed)
