/*
 * Importing this module is what runs it: the launch hook loads it after the first picture, and
 * since a module is evaluated once, repeated imports add nothing.
 */
import { forgetEndedCodes } from '@/features/account/code-note'
import { forgetOldGuestWords } from '@/features/account/kept-words'
import { guardButtons } from '@/platform/button-taps'
import { tellOfCutTexts } from '@/platform/cut-text'
import { obeyDoneKey } from '@/platform/done-key'
import { obeyEscapeKey } from '@/platform/escape-key'
import { holdSwipeUnderLayers } from '@/platform/layer-swipe'
import { followFocus } from '@/platform/page-focus'
import { connectChatWindow } from './connect-chat-window'

/** What nobody needs before they have gone somewhere. */
followFocus()
guardButtons()
obeyDoneKey()
obeyEscapeKey()
tellOfCutTexts()
forgetEndedCodes()
// The window's name is held only in a browser, where several windows can be open.
if (__PHONE__) {
  holdSwipeUnderLayers()
  forgetOldGuestWords()
} else connectChatWindow()
