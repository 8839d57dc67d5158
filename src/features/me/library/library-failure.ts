import { libraryMessageOf, PersonalLibraryError } from './library-error'

/** Why a list couldn't be read. */
export interface LibraryFailure {
  ok: false
  message: string
  /** The list has changed meanwhile, so only its first page can be asked for. */
  isOutdated: boolean
}

export const libraryFailureOf = (error: unknown): LibraryFailure => ({
  ok: false,
  message: libraryMessageOf(error),
  isOutdated: error instanceof PersonalLibraryError && error.code === 'invalid_cursor',
})

interface PagedLibraryList {
  readonly state: { readonly value: { readonly failed: { readonly why: LibraryFailure } | null } }
  loadMore(): Promise<boolean>
  retry(): Promise<boolean>
  refresh(): Promise<boolean>
}

/** A list that has changed since its last page begins anew, and nobody has to hear of it. */
export async function readFurther(list: PagedLibraryList, onOutdated?: () => void): Promise<boolean> {
  if (await (list.state.value.failed ? list.retry() : list.loadMore())) return true
  if (!list.state.value.failed?.why.isOutdated) return false
  onOutdated?.()
  return list.refresh()
}
