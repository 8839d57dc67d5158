// From light to picture: glow around what is bright, the film's colours, weather before the lens, grain.
#ifndef GAIN
#define GAIN 1.
#endif
#ifndef HALO
#define HALO .8
#endif
#ifndef RAIN
#define RAIN 0.
#endif
#ifndef SNOW
#define SNOW 0.
#endif

uniform sampler2D exposed;
uniform vec2 size;
out vec4 pixel;

vec3 at(vec2 uv, float level) {
  vec4 light = textureLod(exposed, uv, level);
  return light.rgb / light.a;
}

/** Lights bleed into the film, and red bleeds furthest. */
vec3 halo(vec2 uv) {
  vec3 sum = vec3(0);
  float weights = 0.;
  for (int i = 0; i < 64; i++) {
    float r = (float(i) + .5) / 64., angle = float(i) * 2.39996;
    float weight = exp(-r * 3.);
    vec3 light = at(uv + r * .17 * vec2(cos(angle), sin(angle)) * vec2(size.y / size.x, 1), 4.4 + .5 * log2(r));
    sum += max(light - .55, 0.) * weight;
    weights += weight;
  }
  return sum / weights * vec3(1, .62, .42);
}

float drops(vec2 uv, float scale, float slant) {
  vec2 p = uv * vec2(scale, scale * .11) + vec2(uv.y * slant * scale, 0);
  vec2 cell = floor(p), f = fract(p);
  float start = hash(cell);
  float line = smoothstep(.07, .0, abs(f.x - .2 - .6 * hash(cell + 7.)));
  return line * smoothstep(start, start + .25, f.y) * smoothstep(start + .42, start + .3, f.y) * step(.45, hash(cell + 3.));
}

float flakes(vec2 uv, float scale, float soft) {
  vec2 p = uv * scale, cell = floor(p);
  vec2 to = fract(p) - .25 - .5 * vec2(hash(cell), hash(cell + 9.));
  float r = .05 + .13 * hash(cell + 5.);
  return smoothstep(r, r * (1. - soft), length(to)) * step(.42, hash(cell + 2.));
}

void main() {
  vec2 uv = gl_FragCoord.xy / size, wide = uv * vec2(size.x / size.y, 1);
  vec3 light = at(uv, 0.) + halo(uv) * HALO;
  vec3 air = at(uv, 4.) * .9 + .035;
  if (RAIN > 0.) light += RAIN * air * (drops(wide, 34., .12) + .8 * drops(wide + 3.7, 21., .13) + .5 * drops(wide + 8.1, 60., .11));
  if (SNOW > 0.) light += SNOW * air * (1.6 * flakes(wide, 26., .6) + 1.4 * flakes(wide + 5.3, 15., .8) + .9 * flakes(wide + 2.1, 7., .95));
  light *= GAIN * mix(1., .62, smoothstep(.35, .95, length((uv - .5) * vec2(1.1, 1.25))));
  vec3 film = clamp(light * (2.51 * light + .03) / (light * (2.43 * light + .59) + .14), 0., 1.);
  // Shadows of ink, highlights of tungsten.
  float bright = dot(film, vec3(.3, .59, .11));
  film = mix(film, film * mix(vec3(.86, .98, 1.16), vec3(1.06, 1., .88), smoothstep(.0, .7, bright)), .8);
  film = pow(film, vec3(1. / 2.2)) + vec3(.012, .01, .02) * (1. - bright);
  float grain = hash(gl_FragCoord.xy + 17.) + hash(gl_FragCoord.yx + 91.) - 1.;
  pixel = vec4(film + grain * .03 * (1. - .6 * bright), 1);
}
