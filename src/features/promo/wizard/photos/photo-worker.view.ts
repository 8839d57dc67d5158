/*
 * Posts back what `answerPhoto` resolves to for each string received.
 */
import { answerPhoto } from './photo-answer.view'

addEventListener('message', ({ data }: MessageEvent<string>) => {
  void answerPhoto(data).then((answer) => postMessage(answer))
})
