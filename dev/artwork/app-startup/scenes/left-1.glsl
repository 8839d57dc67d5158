// The night train leaves, and one stays.
#define GAIN .95
const vec3 EYE = vec3(-1.1, 1.5, 5.), LOOK = vec3(.15, 1.5, -2);
const float ZOOM = 1.65, APERTURE = .04, FOCUS = 5.2, HAZE = .032;
const int LAMPS = 4;

Lamp lamp(int i) {
  if (i == 3) return bulb(vec3(-1.7, 3.5, -4.), vec3(.6, .8, 1) * 14., .2);
  return bulb(vec3(1.02, 1.95, 1.6 - 3.2 * float(i)), vec3(1, .55, .22) * 10., .3);
}

vec3 one(vec3 p) { return vec3(turn(p.xz - vec2(-.35, 0), -.5), p.y).xzy; }

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y + .8 * step(.95, p.x), 1);
  vec3 car = vec3(p.x - 2.6, p.y - 1.55, mod(p.z, 9.) - 4.5);
  add(scene, box(car, vec3(1.4, 1.45, 4.42), .3) * .9, 2.);
  add(scene, person(one(p), .42, .03, .22), 3.);
  add(scene, box(p - vec3(-.78, .27, .12), vec3(.09, .24, .33), .04), 4.);
  add(scene, box(p - vec3(-1.9, 3.85, -10), vec3(1.7, .08, 16), .02), 5.);
  add(scene, drum(vec3(p.x + 1.7, p.y - 1.9, mod(p.z, 4.) - 2.), .07, 1.9), 5.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return Surface(vec3(.07, .07, .085), vec3(0), .6, .08);
  if (kind == 2.) {
    vec2 q = vec2(fract(p.z / 1.5) - .5, p.y - 1.95);
    if (n.x < -.9 && abs(q.x) < .36 && abs(q.y) < .36) {
      // Behind some panes somebody sits.
      float head = min(length(q - vec2(.06, -.08)) - .1, length((q - vec2(.06, -.42)) * vec2(1, .8)) - .2);
      bool isTaken = hash(vec2(floor(p.z / 1.5), 3)) > .45 && head < 0.;
      return lit(isTaken ? vec3(.2, .07, .03) : vec3(3.2, 1.8, .75) * (.75 + .4 * q.y));
    }
    return Surface(abs(p.y - 1.42) < .05 ? vec3(.6, .45, .25) : vec3(.3, .02, .03), vec3(0), .5, .1);
  }
  if (kind == 3.) return matt(dress(one(p), vec3(.08, .075, .1), .42));
  return matt(kind == 4. ? vec3(.28, .1, .04) : vec3(.04));
}

vec3 sky(vec3 way) { return mix(vec3(.05, .07, .12), vec3(.01, .016, .04), clamp(way.y * 3., 0., 1.)); }
