import * as v from 'valibot'
import { createKeptWords } from '@/features/account/kept-words'

/** Comments that aren't sent yet, by where they are to stand. */
export const keptComments = createKeptWords('comment', v.string())

/** Without a comment that is answered it is one of its own. */
export const commentPlace = (releaseId = '', answeredId = ''): string => `${releaseId} ${answeredId}`
