// The end of the pier, the end of the summer.
#define GAIN .8
const vec3 EYE = vec3(.5, 1.35, 9), LOOK = vec3(.1, 1.5, 0);
const float ZOOM = 3.1, APERTURE = .04, FOCUS = 9., HAZE = .006;
const int LAMPS = 1;

Lamp lamp(int i) { return bulb(vec3(-2, 5, -40), vec3(1, .4, .16) * 900., 2.); }

vec3 her(vec3 p) { return vec3(turn(p.xz - vec2(-.24, 0), -.1), p.y).xzy - vec3(0, .3, 0); }
vec3 him(vec3 p) { return (vec3(turn(p.xz - vec2(.22, 0), .1), p.y).xzy - vec3(0, .3, 0)) / 1.07; }

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y + .25, 1);
  add(scene, box(p - vec3(0, .24, 4.6), vec3(.95, .05, 5.4), .01), 2.);
  vec3 post = vec3(abs(p.x) - .95, p.y, mod(p.z, 1.8) - .9);
  add(scene, max(drum(post, .06, .62), -p.z - 1.), 2.);
  add(scene, person(her(p) / .94, .3, .0, .34) * .94, 3.);
  add(scene, person(him(p), .8, .0, 0.) * 1.07, 4.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) {
    n = waves(p * .6, .12);
    return Surface(vec3(.02, .015, .03), vec3(0), 1., .03);
  }
  if (kind == 2.) return Surface(vec3(.1, .06, .05) * (.5 + .5 * step(.08, fract(p.z * 4.))), vec3(0), .35, .2);
  return matt(kind == 3. ? vec3(.3, .02, .03) : vec3(.03, .03, .05));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / max(-way.z, .05);
  vec3 dusk = mix(vec3(1.5, .42, .12), vec3(.28, .1, .2), smoothstep(.0, .3, p.y));
  dusk = mix(dusk, vec3(.06, .05, .16), smoothstep(.25, .8, p.y));
  float bands = clouds(p * vec2(3, 17) + 2.);
  dusk *= mix(1., .45, smoothstep(.45, .62, bands) * smoothstep(.02, .12, p.y));
  float sun = length(p - vec2(-.035, .075));
  dusk += vec3(7, 3.2, 1) * smoothstep(.088, .084, sun) + vec3(1.2, .4, .1) * exp(-sun * 9.);
  return way.z > 0. ? vec3(.05, .045, .1) : dusk;
}
