/*
 * Lays a plain HTML input over the page in place of a phone's own text field. Mounting creates the
 * input and starts a loop that places it anew on each animation frame until it is released. The
 * app hands in drafts, targets, revisions and focus tickets; typing, Enter and focus changes go
 * back through the listener given at mount, marked with the newest of these values.
 */
import type { CommentInputListener, CommentInputModule } from '@/platform/shell'

const LOOK = `position: fixed; box-sizing: border-box; height: 44px; padding: 0 16px; border: 0; border-radius: 22px; outline: none;
  background: #f1eff3; color: #1f1a24; font: 16px 'Noto Sans SC', system-ui, sans-serif`

interface PosedField {
  element: HTMLInputElement
  listener: CommentInputListener
  /** Whom the text is for, and the newest wish for the keyboard, as the app has told them. */
  target: string
  revision: string
  ticket: string
}

/** Draws text fields above the app, each over the app's element of the same id. */
export function poseCommentInput(): CommentInputModule {
  const fields = new Map<string, PosedField>()

  function follow(id: string): void {
    const field = fields.get(id)
    if (!field) return
    const place = document.getElementById(id)?.getBoundingClientRect()
    const window = document.getElementById('app')?.getBoundingClientRect()
    // With the app's bottom edge at 800, a place at 780 would put the field at 789, but it stops
    // at 748, leaving 8 pixels below its 44. If either element is missing, the field stays where
    // it was.
    if (place && window) {
      // Like on a phone, the field rises above the keyboard by itself.
      const top = Math.min(place.top + 9, window.bottom - 52)
      Object.assign(field.element.style, {
        left: `${place.left + 12}px`,
        top: `${top}px`,
        width: `${place.width - 24}px`,
      })
    }
    // The loop ends by itself once the id is no longer in the map.
    requestAnimationFrame(() => follow(id))
  }

  function change(id: string, part: Partial<PosedField>): PosedField | undefined {
    const field = fields.get(id)
    return field && Object.assign(field, part)
  }

  return {
    supportsHomeCommentInput: () => true,
    mountHomeCommentInput(id, _webViewId, draft, listener) {
      const element = document.createElement('input')
      element.style.cssText = LOOK
      element.setAttribute('aria-label', '原生评论输入')
      element.value = draft
      const field: PosedField = { element, listener, target: '', revision: '0', ticket: '0' }
      const say = (event: 'draft' | 'send') => listener(event, element.value, field.target, field.revision)
      element.addEventListener('input', () => say('draft'))
      element.addEventListener('keydown', ({ key }) => key === 'Enter' && say('send'))
      element.addEventListener('focus', () => listener('focus', field.ticket))
      element.addEventListener('blur', () => listener('blur', field.ticket))
      document.body.append(element)
      fields.set(id, field)
      follow(id)
      // Waits until the mount call has returned, and stays silent if the field was released or
      // replaced meanwhile.
      setTimeout(() => fields.get(id) === field && listener('ready'))
    },
    updateHomeCommentInput(id, target, replyLabel, isBusy, draft, revision) {
      const field = change(id, { target, revision })
      if (!field) return
      // Setting the value from code fires no input event, so the app's draft isn't echoed back to
      // it.
      Object.assign(field.element, { value: draft, readOnly: isBusy, placeholder: replyLabel && `回复${replyLabel}…` })
      field.element.placeholder ||= '说点什么…'
    },
    setHomeCommentDraft: (id, draft) => void Object.assign(fields.get(id)?.element ?? {}, { value: draft }),
    focusHomeCommentInput(id, isFocused, ticket) {
      // The ticket is stored first, because the focus and blur events can fire inside the calls
      // below and report it.
      const field = change(id, { ticket })
      if (isFocused) field?.element.focus()
      else field?.element.blur()
    },
    releaseHomeCommentInput(id) {
      fields.get(id)?.element.remove()
      fields.delete(id)
    },
  }
}
