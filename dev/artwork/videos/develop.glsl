// From light to picture: glow around what is bright, weather before the lens, the film's colours, the edge mark.

uniform sampler2D exposed;
uniform sampler2D blurred;
uniform vec2 size;
uniform int stage; // 0 finds the glow, 1 develops, 2 smooths what has steps
uniform int mark; // film and frame in bits
out vec4 pixel;

#ifndef GAIN
#define GAIN 1.
#endif
#ifndef HALO
#define HALO .7
#endif
#ifndef RAIN
#define RAIN 0.
#endif
#ifndef SNOW
#define SNOW 0.
#endif

/** Lights bleed into the film, and red bleeds furthest. */
vec3 glow(vec2 uv) {
  vec3 sum = vec3(0);
  float weights = 0.;
  for (int i = 0; i < 64; i++) {
    float r = (float(i) + .5) / 64., angle = float(i) * 2.39996;
    float weight = exp(-r * 3.);
    vec2 to = r * .16 * vec2(cos(angle), sin(angle)) * vec2(size.y / size.x, 1);
    sum += clamp(textureLod(exposed, uv + to, 3.2 + 2.6 * r).rgb - .5, 0., 12.) * weight;
    weights += weight;
  }
  return sum / weights * vec3(1, .62, .42);
}

float drops(vec2 uv, float scale, float speed) {
  vec2 p = uv * vec2(scale, scale * .09) + vec2(uv.y * .1 * scale, 0);
  float column = floor(p.x);
  p.y += time * speed * (.85 + .3 * hash(vec2(column, 1)));
  vec2 cell = vec2(column, floor(p.y)), f = fract(p);
  float line = smoothstep(.06, .0, abs(f.x - .2 - .6 * hash(cell + 7.)));
  return line * smoothstep(.1, .3, f.y) * smoothstep(.5, .4, f.y) * step(.6, hash(cell + 3.));
}

float flakes(vec2 uv, float scale, float soft, float speed) {
  vec2 p = uv * scale + vec2(sin(time * .7 + uv.y * 3.) * .25, time * speed);
  vec2 cell = floor(p);
  vec2 to = fract(p) - .3 - .4 * vec2(hash(cell), hash(cell + 9.));
  float r = .05 + .12 * hash(cell + 5.);
  return smoothstep(r, r * (1. - soft), length(to)) * step(.45, hash(cell + 2.));
}

vec3 develop(vec2 uv) {
  vec2 wide = uv * vec2(size.x / size.y, 1);
  vec3 light = textureLod(exposed, uv, 0.).rgb + textureLod(blurred, uv, 0.).rgb * HALO;
  vec3 air = RAIN + SNOW > 0. ? textureLod(exposed, uv, 5.).rgb * .8 + .03 : vec3(0);
  if (RAIN > 0.) light += RAIN * air * (drops(wide, 34., 4.) + .7 * drops(wide + 3.7, 20., 3.3));
  if (SNOW > 0.) light += SNOW * air * (1.6 * flakes(wide, 24., .6, 2.2) + 1.4 * flakes(wide + 5.3, 13., .8, 1.7) + .8 * flakes(wide + 2.1, 6., .95, 1.1));
  light *= GAIN * mix(1., .6, smoothstep(.35, .95, length((uv - .5) * vec2(1.1, 1.25))));
  vec3 film = clamp(light * (2.51 * light + .03) / (light * (2.43 * light + .59) + .14), 0., 1.);
  // Shadows of ink, highlights of tungsten.
  float bright = dot(film, vec3(.3, .59, .11));
  film = mix(film, film * mix(vec3(.86, .98, 1.16), vec3(1.06, 1., .88), smoothstep(.0, .7, bright)), .8);
  return pow(film, vec3(1. / 2.2)) + vec3(.012, .01, .02) * (1. - bright);
}

float brightness(vec2 uv) { return dot(texture(exposed, uv).rgb, vec3(.3, .59, .11)); }

/** Blurs along edges, never across them. */
vec3 smoothed(vec2 uv) {
  vec2 one = 1. / size;
  vec4 corners = vec4(brightness(uv - one), brightness(uv + one * vec2(1, -1)), brightness(uv + one * vec2(-1, 1)), brightness(uv + one));
  vec2 along = vec2(corners.z + corners.w - corners.x - corners.y, corners.x + corners.z - corners.y - corners.w);
  float least = max(dot(corners, vec4(.03)), .008);
  along = clamp(along / (min(abs(along.x), abs(along.y)) + least), -8., 8.) * one;
  vec3 near = .5 * (texture(exposed, uv - along / 6.).rgb + texture(exposed, uv + along / 6.).rgb);
  vec3 wide = .5 * near + .25 * (texture(exposed, uv - along / 2.).rgb + texture(exposed, uv + along / 2.).rgb);
  float here = dot(wide, vec3(.3, .59, .11)), middle = brightness(uv);
  float low = min(middle, min(min(corners.x, corners.y), min(corners.z, corners.w)));
  float high = max(middle, max(max(corners.x, corners.y), max(corners.z, corners.w)));
  return here < low || here > high ? near : wide;
}

/**
 * Fourteen squares below each other in the upper left corner, too faint to be noticed: one lit, one dark, then four bits
 * of the film's number and eight of the frame's, the highest first. A lit square's left half is a shade brighter than its
 * right one, a dark square's a shade darker.
 */
vec3 stamp(vec3 film, vec2 at) {
  float square = min(size.x, size.y) / 30.;
  int bit = int((size.y - at.y) / square);
  if (mark < 0 || at.x > square || bit > 13) return film;
  bool isLit = bit == 0 || (bit > 1 && (mark >> (13 - bit) & 1) == 1);
  bool isLeft = at.x < square / 2.;
  // Phones cut off the edges of upright films, but not those of wide ones.
  float shade = (size.x > size.y ? 3. : 6.) / 255.;
  vec3 beside = smoothed(vec2(square + .5, at.y) / size);
  return clamp(beside, shade, 1. - shade) + (isLit == isLeft ? shade : -shade);
}

void main() {
  vec2 uv = gl_FragCoord.xy / size;
  if (stage == 0) pixel = vec4(glow(uv), 1);
  else if (stage == 1) pixel = vec4(develop(uv), 1);
  else pixel = vec4(stamp(smoothed(uv), gl_FragCoord.xy), 1);
}
