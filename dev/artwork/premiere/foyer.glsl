// Where tickets are checked: a foyer with lamps along the ceiling, framed posters at its walls, and a runner to the padded doors.
// The eye looks into a room that is two units wide. What stands there at (x, height) and `ahead` is seen at (x, EYE - height) / ahead.

const float EYE = .98;
const float END = 3.7;
const float GROUND = 1.05;
const float CEILING = 1.7;

vec3 glow(vec2 p, vec3 at, float radius, vec3 color) {
  float far = length(p - vec2(at.x / at.z, EYE - at.y / at.z)), size_ = radius / at.z;
  return color * (smoothstep(size_, size_ * .6, far) + .3 * exp(-far * far / (size_ * size_ * 14.)));
}

float line(float x, float width) {
  return smoothstep(width, width * .6, abs(x));
}

/** Cloth between gold mouldings. */
vec3 panelled(vec2 q, float every) {
  float place = fract(q.x / every) * every, edge = min(place, every - place);
  vec3 cloth = vec3(.085, .005, .013) * (.75 + .35 * noise(q * vec2(90., 7.)));
  cloth += vec3(.3, .07, .03) * .32 * exp(-pow(q.y - .62, 2.) * 5.);
  vec3 trim = vec3(.62, .3, .09);
  cloth = mix(cloth, trim * .42, line(edge - .06, .012) * step(-.62, q.y) * step(q.y, 1.36));
  cloth = mix(cloth, trim * .42, (line(q.y + .62, .012) + line(q.y - 1.36, .012)) * step(.06, edge));
  // Wood below.
  return mix(cloth, vec3(.034, .008, .006) * (.8 + .4 * noise(q * vec2(8., 120.))), step(q.y, -.7));
}

vec3 sideWall(vec2 q) {
  const float EVERY = .95;
  vec3 color = panelled(q, EVERY);
  // A poster in each panel, with a lamp above it.
  vec2 on = vec2((fract(q.x / EVERY) - .5) * EVERY, q.y - .3);
  vec2 out_ = abs(on) - vec2(.24, .42);
  float frame = max(out_.x, out_.y), which = hash(vec2(floor(q.x / EVERY), 3.));
  vec3 tint = mix(vec3(.36, .09, .04), vec3(.1, .07, .17), which);
  vec3 poster = tint * (.16 + .5 * smoothstep(-.4, .42, on.y)) + vec3(.7, .38, .16) * .5 * smoothstep(.13, .1, length(on - vec2(.02, .08 - .1 * which)));
  color = mix(color, vec3(.66, .34, .1) * .6, smoothstep(.036, .03, frame));
  color = mix(color, poster, smoothstep(.004, -.004, frame));
  return color + vec3(.9, .42, .16) * .34 * exp(-length((on - vec2(0, .52)) * vec2(2.2, 3.4)) * 2.4);
}

/** Red leather with a gold nail wherever its seams meet. */
vec3 doors(vec2 q) {
  vec2 leaf = vec2(abs(q.x) - .29, q.y), seam = mat2(1, 1, -1, 1) * leaf * 4.6;
  vec2 cell = abs(fract(seam) - .5);
  float swell = (.5 - cell.x) * (.5 - cell.y) * 4.;
  vec3 color = velvet((fract(seam) - .5) * 1.1, 1., .5) * (.24 + .62 * sqrt(swell));
  color = mix(color, vec3(1, .62, .24), smoothstep(.1, .05, length(.5 - cell)) * .8);
  vec2 plate = abs(vec2(abs(q.x) - .075, q.y - .62)) - vec2(.016, .15);
  color = mix(color, vec3(1, .66, .27), smoothstep(.012, .004, max(plate.x, plate.y)));
  // There is light behind them.
  return color + vec3(1.3, .74, .3) * (line(q.x, .012) + .3 * exp(-abs(q.x) * 34.) + .5 * exp(-q.y * 22.));
}

vec3 endWall(vec2 q) {
  vec3 color = panelled(q + vec2(.475, 0), .95) * 1.3;
  vec2 at = vec2(abs(q.x), q.y + GROUND);
  float arch = at.y < 1.24 ? at.x - .58 : length(vec2(at.x, (at.y - 1.24) * 1.9)) - .58;
  color += vec3(1, .44, .16) * .3 * exp(-max(arch, 0.) * 5.);
  color = mix(color, gold(vec2(sin(arch * 70.) * .8, 0), 1.) * 1.15, smoothstep(.1, .094, arch));
  return mix(color, doors(vec2(q.x, at.y)), smoothstep(.004, -.004, arch));
}

vec3 ground(vec2 q) {
  float side = abs(q.x);
  // Polished stone in squares.
  vec2 tile = abs(fract(q * 2.1) - .5);
  vec3 stone = vec3(.016, .004, .007) * (.7 + .6 * noise(q * 9.)) * (1. - .5 * smoothstep(.48, .5, max(tile.x, tile.y)));
  stone += vec3(.8, .32, .1) * .1 * exp(-pow((side - .66) * 7., 2.)) * (.4 + .6 * noise(q * vec2(26., 3.)));
  vec3 carpet = vec3(.42, .008, .02) * (.5 + .5 * noise(q * vec2(150., 90.))) * (.5 + .16 * q.y);
  carpet = mix(carpet, vec3(.8, .42, .12) * .55, line(side - .4, .014));
  vec3 color = mix(stone, carpet, smoothstep(.45, .444, side));
  return color + vec3(1, .46, .16) * .5 * exp((q.y - END) * 2.6) * exp(-side * side * 4.);
}

vec3 above(vec2 q) {
  vec2 coffer = abs(fract(q * vec2(1.5, 1.25) + vec2(.5, 0)) - .5);
  float edge = max(coffer.x, coffer.y);
  return vec3(.03, .004, .007) * (1.2 - edge) + vec3(.5, .2, .06) * .2 * line(edge - .42, .018);
}

vec4 draw(vec2 at) {
  vec2 p = (at - vec2(size.x * .5, 0)) / size.x, ray = vec2(p.x, EYE - p.y);
  float toSide = 1. / max(abs(ray.x), .001);
  float toLevel = (ray.y < 0. ? GROUND : CEILING) / max(abs(ray.y), .001);
  float ahead = min(END, min(toSide, toLevel));
  vec3 place = vec3(ray * ahead, ahead);
  vec3 color = ahead == END ? endWall(place.xy) : ahead == toSide ? sideWall(place.zy) : ray.y < 0. ? ground(place.xz) : above(place.xz);
  // It is darker where one stands.
  color *= smoothstep(.4, 3.4, ahead) * 1.25 + .12;
  for (float i = 0.; i < 5.; i++) {
    for (float side = -1.; side < 2.; side += 2.) {
      color += glow(p, vec3(side * .55, CEILING - .04, 1.5 + i * .5), .045, vec3(1, .58, .26) * .8);
    }
  }
  for (float side = -1.; side < 2.; side += 2.) color += glow(p, vec3(side * .8, .42, END - .02), .05, vec3(1, .6, .28) * .9);
  return vec4(color * (.98 + .04 * hash(at)), 1);
}
