export { createDanmakuClientMessageId } from './danmaku/danmaku-client-message-id'
export { useEpisodeDanmaku } from './danmaku/use-episode-danmaku'
export { useEpisodePlayback } from './playback/episode/episode-playback'
