#!/usr/bin/env bash
# Speaks the samples of the dubbing languages of promo videos. Needs espeak-ng and ffmpeg. Run by hand.
set -euo pipefail
cd "$(dirname "$0")/../../../public/static/promo-creation/voice"

# A voice of a machine sounds less dry with a little less treble and a small room around it.
ROOM='highpass=f=90,lowpass=f=6500,equalizer=f=220:width_type=o:width=1.5:g=3,aecho=0.9:0.5:28|43:0.16|0.1,loudnorm=I=-17:TP=-2,adelay=60,apad=pad_dur=0.25'

speak() {
  espeak-ng -v "$2" -s "$3" -p 42 --stdout "$4" |
    ffmpeg -y -loglevel error -i - -af "$ROOM" -ar 32000 -ac 1 -c:a aac -b:a 40k -movflags +faststart "$1.m4a"
}

speak mandarin cmn 230 '每一个故事，都值得被更多人听见。'
speak cantonese yue 170 '每一個故事，都值得俾更多人聽到。'
