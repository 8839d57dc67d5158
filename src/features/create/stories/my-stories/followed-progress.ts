import { computed, shallowRef, watch } from 'vue'
import { creationTaskStatusLabel } from '../generation/creation-task-label'
import { inboxItemKey } from '../inbox/inbox-items'
import type { InboxGeneration } from '../inbox/story-inbox-records'

/** The story whose writing somebody looks at. It is put away by itself when there is nothing more to tell. */
export function useFollowedProgress(tasks: () => readonly InboxGeneration[]) {
  const followedKey = shallowRef('')
  const followed = computed(() =>
    tasks().find((task) => task.state !== 'failed' && inboxItemKey(task) === followedKey.value),
  )
  watch(followed, (task) => {
    if (!task) followedKey.value = ''
  })

  return {
    /** Empty while nobody looks. */
    text: computed(() => {
      if (!followed.value) return ''
      return followed.value.creationTaskId ? creationTaskStatusLabel(followed.value) : '故事正在生成，请稍候。'
    }),
    open: (task: InboxGeneration): void => void (followedKey.value = inboxItemKey(task)),
    close: (): void => void (followedKey.value = ''),
  }
}
