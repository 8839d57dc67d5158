import { computed, type ComputedRef } from 'vue'
import type { CreationNotice } from '../../chat/api/creation-notices'
import { insertByTime } from '../../chat/history/insert-by-time'
import { collectChapterNotices } from '../../chat/support/chapter-notices'
import type { CreationProject } from '../../project/creation-project'
import type { RowSource } from '../conversation/displayed-rows'
import { isTestService } from './test-story-service'

interface NoticeSource {
  notices: ComputedRef<readonly CreationNotice[]>
  project: ComputedRef<CreationProject | null>
}

/** Tells in the chat what has happened to its story. The rows are made anew only when there is something new to tell. */
export function useStoryNotices({ notices, project }: NoticeSource): RowSource {
  const rows = computed(() => (isTestService() ? collectChapterNotices([], notices.value, project.value) : []))
  return (messages) => rows.value.reduce(insertByTime, messages)
}
