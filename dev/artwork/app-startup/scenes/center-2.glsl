// Rain on a lit street, one red umbrella.
#define RAIN .9
#define GAIN .62
const vec3 EYE = vec3(.25, 1.25, 5.4), LOOK = vec3(0, 1.45, 0);
const float ZOOM = 1.75, APERTURE = .05, FOCUS = 5.4, HAZE = .026;
const int LAMPS = 4;

Lamp lamp(int i) {
  if (i == 0) return bulb(vec3(-1.9, 3.6, -3.2), vec3(1, .55, .2) * 34., .16);
  if (i == 1) return bulb(vec3(2.2, 3.6, -7.), vec3(1, .55, .2) * 50., .16);
  if (i == 2) return bulb(vec3(2.3, 2.2, -1.2), vec3(1, .16, .1) * 9., .3);
  return bulb(vec3(-1.4, 1.4, -14.), vec3(.75, .8, 1) * 70., .3);
}

vec3 walker(vec3 p) {
  p.xz = turn(p.xz, .12);
  return p;
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  add(scene, 3.1 - abs(p.x) + .25 * step(.5, fract(p.z * .31)), 2.);
  add(scene, person(walker(p), .5, .12, 0.), 3.);
  add(scene, umbrella(walker(p) - vec3(.12, 2.02, -.05), .72), 4.);
  vec3 post = vec3(p.x + 1.9, p.y, p.z + 3.2);
  add(scene, min(drum(post - vec3(0, 1.7, 0), .045, 1.7), length(post - vec3(0, 3.6, 0)) - .14), 5.);
  post = vec3(p.x - 2.2, p.y, p.z + 7.);
  add(scene, min(drum(post - vec3(0, 1.7, 0), .045, 1.7), length(post - vec3(0, 3.6, 0)) - .14), 5.);
  add(scene, box(p - vec3(2.75, 2.2, -1.2), vec3(.05, .8, .28), .02), 6.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) {
    float wet = smoothstep(.35, .6, clouds(p.xz * 1.3));
    return Surface(vec3(.05, .055, .07), vec3(0), .35 + .6 * wet, .16 - .13 * wet);
  }
  if (kind == 2.) {
    vec2 pane = vec2(p.z * .9, p.y * .62), f = abs(fract(pane) - .5);
    bool isWindow = f.x < .28 && f.y < .34 && p.y > 1.;
    float isLit = step(.62, hash(floor(pane) + sign(p.x)));
    if (isWindow) return lit(mix(vec3(.02, .03, .05), vec3(1.3, .72, .3), isLit));
    return matt(vec3(.12, .09, .09));
  }
  if (kind == 3.) return matt(dress(walker(p), vec3(.07, .07, .1), .5));
  if (kind == 4.) return matt(vec3(.75, .03, .04));
  if (kind == 5. && p.y < 3.4) return matt(vec3(.03));
  if (kind == 5.) return lit(vec3(9, 5.5, 2.4));
  return lit(vec3(4, .5, .3));
}

vec3 sky(vec3 way) { return mix(vec3(.1, .07, .1), vec3(.015, .025, .06), clamp(way.y * 2., 0., 1.)); }
