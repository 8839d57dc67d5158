import { shellModule, type CommentInputModule } from './shell'
import { nativePlatformName } from './system-info'

export type { CommentInputListener, CommentInputModule } from './shell'

/** Android's own text field for comments, where the phone can use it. */
export function findCommentInput(): CommentInputModule | undefined {
  if (nativePlatformName() !== 'android') return undefined
  const input = shellModule('lumoHomeCommentInput')
  try {
    return input?.supportsHomeCommentInput() ? input : undefined
  } catch {
    return undefined
  }
}
