// The lighthouse answers.
#define GAIN 1.
const vec3 EYE = vec3(-1.5, 1.6, 10), LOOK = vec3(.1, 3., 0);
const float ZOOM = 1.75, APERTURE = .03, FOCUS = 9., HAZE = .03;
const int LAMPS = 3;

Lamp lamp(int i) {
  if (i == 0) return Lamp(vec3(1.3, 5.35, -2), vec3(1, .84, .5) * 900., .5, normalize(vec3(-6, .9, 1.5)), .985);
  if (i == 1) return bulb(vec3(1.3, 5.35, -2), vec3(1, .7, .35) * 9., .3);
  return bulb(vec3(-9, 12, 4), vec3(.3, .45, .8) * 60., 1.);
}

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  float rock = .9 * clouds(p.xz * .9) + .25 * noise(p.xz * 4.) + .75 - .12 * length(p.xz - vec2(1.6, -2)) * length(p.xz - vec2(1.6, -2));
  add(scene, (p.y - rock) * .55, 2.);
  vec3 q = p - vec3(1.3, 0, -2);
  add(scene, drum(q - vec3(0, 2.9, 0), .62 - .075 * q.y, 2.1) * .95, 3.);
  add(scene, min(drum(q - vec3(0, 5., 0), .46, .05), drum(q - vec3(0, 5.72, 0), .34, .05)), 4.);
  add(scene, max(length(q.xz) * .8 + .6 * (q.y - 6.2), 5.72 - q.y), 4.);
  add(scene, drum(q - vec3(0, 5.35, 0), .2, .3), 5.);
  add(scene, person(p - vec3(-.35, .98, .6), .45, .02, .25), 6.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) {
    n = waves(p * .7, .16);
    return Surface(vec3(.01, .02, .035), vec3(0), 1., .03);
  }
  if (kind == 2.) return matt(vec3(.06, .065, .08));
  if (kind == 3.) return matt(mod(p.y, 1.4) < .7 ? vec3(.6, .03, .035) : vec3(.7, .68, .64));
  if (kind == 5.) return lit(vec3(10, 7, 3.4));
  return matt(kind == 6. ? vec3(.5, .04, .05) : vec3(.05));
}

vec3 sky(vec3 way) {
  float cover = clouds(way.xy / max(.2, -way.z) * vec2(2.2, 5) + 3.);
  return mix(vec3(.11, .14, .22), vec3(.018, .03, .08), smoothstep(0., .45, way.y)) * (.5 + cover);
}
