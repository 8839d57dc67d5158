// First snow, first dance, the last tram long gone.
#define SNOW 1.
#define GAIN .85
const vec3 EYE = vec3(.2, 1.2, 6.4), LOOK = vec3(0, 1.75, 0);
const float ZOOM = 2.05, APERTURE = .045, FOCUS = 6.4, HAZE = .055;
const int LAMPS = 2;

Lamp lamp(int i) {
  if (i == 0) return spot(vec3(-.62, 3.45, -.35), vec3(-.1, 0, 0), vec3(1, .68, .34) * 46., .62);
  return bulb(vec3(5, 6, -6), vec3(.3, .45, .9) * 30., 1.);
}

vec3 her(vec3 p) { return vec3(turn(p.xz - vec2(-.14, .05), 1.2), p.y).xzy / .95; }
vec3 him(vec3 p) { return vec3(turn(p.xz - vec2(.14, 0), -1.5), p.y).xzy / 1.05; }

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y - .05 * noise(p.xz * 1.6), 1);
  vec3 post = p - vec3(-1.15, 0, -.4);
  float iron = min(drum(post - vec3(0, 1.8, 0), .045, 1.8), rod(post, vec3(0, 3.55, 0), vec3(.5, 3.68, 0), .03, .025));
  add(scene, min(iron, drum(post - vec3(0, .15, 0), .1, .15)), 2.);
  vec3 shade = p - vec3(-.62, 3.58, -.4);
  add(scene, max(abs(length(shade.xz) * .75 + shade.y * .7 - .09) - .012, abs(shade.y) - .13), 2.);
  add(scene, length(p - vec3(-.62, 3.5, -.4)) - .075, 3.);
  add(scene, person(her(p), .35, .04, .32) * .95, 4.);
  add(scene, person(him(p), .55, .06, 0.) * 1.05, 5.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) return matt(vec3(.72, .76, .85));
  if (kind == 3.) return lit(vec3(12, 8, 4));
  if (kind == 4.) return matt(dress(her(p), vec3(.6, .03, .04), .35));
  return matt(kind == 5. ? dress(him(p), vec3(.05, .055, .08), .55) : vec3(.03));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / -way.z;
  vec3 light = mix(vec3(.06, .08, .16), vec3(.015, .025, .07), smoothstep(0., .5, p.y));
  for (int i = 0; i < 20; i++) {
    vec2 at = vec2(hash(vec2(i, 7)) - .5, hash(vec2(i, 8)) * .2 - .01);
    light += mix(vec3(1, .5, .2), vec3(.8, .15, .15), hash(vec2(i, 9))) * bokeh(p, at, .014 + .02 * hash(vec2(i, 2))) * .5;
  }
  return way.z > 0. ? vec3(.02, .03, .06) : light;
}
