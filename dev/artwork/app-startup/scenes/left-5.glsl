// A call from the last booth; the coins are running out.
#define RAIN .7
#define GAIN .85
const vec3 EYE = vec3(-1.3, 1.35, 5.), LOOK = vec3(0, 1.34, 0);
const float ZOOM = 2.35, APERTURE = .04, FOCUS = 5., HAZE = .04;
const int LAMPS = 3;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(0, 2.28, 0), vec3(1, .8, .5) * 13., .12);
  if (i == 1) return bulb(vec3(3.5, 3.5, -5), vec3(.15, .6, .7) * 22., .3);
  return bulb(vec3(-3, 3, -7), vec3(.2, .45, .8) * 20., .3);
}

vec3 caller(vec3 p) { return vec3(turn(p.xz - vec2(-.02, -.05), 1.1), p.y).xzy - vec3(0, .08, 0); }

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  vec3 q = p - vec3(0, 1.25, 0), a = abs(q);
  float posts = box(vec3(a.x - .47, q.y, a.z - .47), vec3(.05, 1.25, .05), .01);
  float caps = min(box(q - vec3(0, 1.2, 0), vec3(.55, .16, .55), .03), box(q + vec3(0, 1.2, 0), vec3(.53, .09, .53), .02));
  float bar = abs(mod(q.y + .14, .42) - .21) - .012;
  float bars = max(max(bar, abs(max(a.x, a.z) - .47) - .012), a.y - 1.1);
  float upright = max(max(min(a.x, a.z) - .01, abs(max(a.x, a.z) - .47) - .012), a.y - 1.1);
  add(scene, min(min(posts, caps), min(bars, upright)), 2.);
  // The far panes are frosted: she stands before light.
  add(scene, min(box(q + vec3(0, 0, .45), vec3(.44, 1.08, .005), 0.), box(q - vec3(.45, 0, 0), vec3(.005, 1.08, .44), 0.)), 5.);
  add(scene, box(p - vec3(.4, 1.42, -.1), vec3(.06, .2, .13), .02), 4.);
  add(scene, person(caller(p), .45, 0., .2), 3.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) {
    float wet = smoothstep(.35, .55, clouds(p.xz * 1.6));
    return Surface(vec3(.04, .05, .06), vec3(0), .3 + .6 * wet, .14 - .1 * wet);
  }
  if (kind == 2.) {
    bool isSign = abs(p.y - 2.47) < .055 && max(abs(p.x), abs(p.z)) > .53 && min(abs(p.x), abs(p.z)) < .36;
    return Surface(vec3(.62, .02, .025), isSign ? vec3(2.4, 1.9, 1.2) : vec3(0), .3, .06);
  }
  if (kind == 5.) return lit(vec3(1.5, .95, .45) * (.25 + .4 * p.y * p.y / 5.));
  return matt(kind == 3. ? dress(caller(p), vec3(.12, .1, .1), .45) : vec3(.03));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / -way.z;
  vec3 light = vec3(.012, .026, .045);
  for (int i = 0; i < 22; i++) {
    vec2 at = vec2(hash(vec2(i, 1)) * 1.3 - .4, hash(vec2(i, 2)) * .34 - .02);
    vec3 tint = i % 3 == 0 ? vec3(.1, .7, .7) : i % 3 == 1 ? vec3(1, .35, .12) : vec3(.9, .1, .1);
    light += tint * bokeh(p, at, .02 + .025 * hash(vec2(i, 3))) * .42;
  }
  return way.z > 0. ? vec3(.01, .02, .04) : light;
}
