// A letter under a lamp, not yet finished.
#define GAIN .75
const vec3 EYE = vec3(-.12, .82, 1.25), LOOK = vec3(0, .2, -.02);
const float ZOOM = 1.9, APERTURE = .028, FOCUS = 1.36, HAZE = .12;
const int LAMPS = 2;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(.1, .53, -.16), vec3(1, .62, .28) * 1.9, .07);
  return bulb(vec3(-1.6, 1.4, -1.6), vec3(.2, .35, .7) * 1.6, .4);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  vec3 q = p - vec3(.1, .55, -.16);
  float r = length(q.xz), bell = abs(r - .21 + .95 * max(q.y, -.02) - .35 * q.y * q.y) - .006;
  add(scene, max(bell * .65, abs(q.y - .06) - .1), 2.);
  add(scene, length(q + vec3(0, .02, 0)) - .045, 3.);
  add(scene, min(rod(p, vec3(.1, .7, -.16), vec3(.42, .62, -.36), .012, .012), rod(p, vec3(.42, .62, -.36), vec3(.42, 0, -.36), .012, .014)), 4.);
  add(scene, drum(p - vec3(.42, .01, -.36), .1, .015), 4.);
  vec3 sheet = p - vec3(-.03, .004, .12);
  sheet.xz = turn(sheet.xz, .22);
  add(scene, box(sheet - vec3(0, .006 * sin(sheet.x * 9.), 0), vec3(.17, .0015, .24), .001) * .8, 5.);
  vec3 under = p - vec3(-.2, .002, -.02);
  under.xz = turn(under.xz, -.3);
  add(scene, box(under, vec3(.16, .001, .22), .001), 6.);
  add(scene, rod(p, vec3(.12, .02, .3), vec3(.26, .035, .1), .004, .009), 4.);
  add(scene, max(drum(p - vec3(-.36, .05, -.22), .045, .05), -drum(p - vec3(-.36, .08, -.22), .037, .05)), 7.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return Surface(vec3(.2, .075, .03) * (.6 + .7 * noise(p.xz * vec2(5, 70))), vec3(0), .07, .25);
  if (kind == 2.) return Surface(vec3(.55, .02, .025), vec3(.12, .004, .003), .35, .08);
  if (kind == 3.) return lit(vec3(9, 5.6, 2.6));
  if (kind == 4.) return Surface(vec3(.3, .18, .07), vec3(0), .8, .15);
  if (kind == 5.) {
    vec2 q = turn(p.xz - vec2(-.03, .12), .22);
    float row = floor((q.y + .2) / .03), ink = noise(vec2(q.x * 190., row * 7.)) * noise(vec2(q.x * 40., row * 3.));
    bool isWritten = abs(fract((q.y + .2) / .03) - .5) < .2 && abs(q.x) < .135 && row >= 0. && (row < 8. || row == 8. && q.x < .02);
    return matt(isWritten && ink > .22 ? vec3(.08, .06, .12) : vec3(.86, .78, .64));
  }
  return matt(kind == 6. ? vec3(.7, .6, .46) : vec3(.6, .55, .5));
}

vec3 sky(vec3 way) { return vec3(.01, .016, .035); }
