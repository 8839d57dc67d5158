// The morning after all the stories: a grandfather, a child, a jetty. Words stand above them.
#define GAIN 1.05
#define HALO .5
const vec3 EYE = vec3(.9, 2.3, 13), LOOK = vec3(0, 2.05, 0);
const float ZOOM = 2.5, APERTURE = .04, FOCUS = 12.6, HAZE = .012;
const int LAMPS = 1;

Lamp lamp(int i) { return bulb(vec3(9, 10, -22), vec3(1, .72, .5) * 900., 3.); }

vec3 old(vec3 p) { return vec3(turn(p.xz - vec2(.35, 0), .12), p.y).xzy - vec3(0, .42, 0); }
vec3 young(vec3 p) { return (vec3(turn(p.xz - vec2(-.13, .05), -.2), p.y).xzy - vec3(0, .42, 0)) / .62; }

vec2 build(vec3 p) {
  vec2 scene = vec2(p.y, 1);
  add(scene, box(p - vec3(.1, .36, 5.2), vec3(.85, .05, 6.6), .01), 2.);
  vec3 post = vec3(abs(p.x - .1) - .87, p.y, mod(p.z, 2.4) - 1.2);
  add(scene, max(drum(post, .055, .78), -p.z - 1.6), 2.);
  add(scene, person(old(p), .6, .07, 0.), 3.);
  add(scene, person(young(p), .45, .1, .22) * .62, 4.);
  add(scene, rod(p, vec3(.13, 1.24, -.02), vec3(.02, .98, .02), .035, .028), 3.);
  // A boat that waits.
  vec3 q = p - vec3(-2.3, .1, -4.5);
  q.xz = turn(q.xz, .3);
  float bend = .1 * q.x * q.x;
  add(scene, max(box(q - vec3(0, .06 + bend, 0), vec3(1.3, .16, .4 * (1. - .35 * q.x * q.x)), .04), -box(q - vec3(0, .25 + bend, 0), vec3(1.1, .16, .3 * (1. - .4 * q.x * q.x)), .03)) * .5, 2.);
  return scene;
}

Surface look(float kind, vec3 p, inout vec3 n) {
  if (kind == 1.) {
    n = waves(p * .8, .05);
    return Surface(vec3(.2, .17, .17), vec3(0), 1., .02);
  }
  if (kind == 2.) return Surface(vec3(.26, .17, .14) * (.7 + .3 * step(.08, fract(p.z * 4.))), vec3(0), .2, .3);
  return matt(kind == 3. ? vec3(.12, .1, .13) : vec3(.6, .05, .06));
}

vec3 sky(vec3 way) {
  vec2 p = way.xy / max(-way.z, .05);
  vec3 air = mix(vec3(1.25, .82, .6), vec3(.62, .66, .76), smoothstep(0., .62, p.y));
  air = mix(air, vec3(1.3, .98, .84), .7 * smoothstep(.45, .75, clouds(p * vec2(2.4, 9) + 5.)) * smoothstep(.1, .3, p.y));
  for (int i = 4; i > 0; i--) {
    float far = float(i), top = -.03 + .045 * far + .2 * (clouds(vec2(p.x * (6. - far) * 1.1 + far * 5.3, far * 3.)) - .5) * (.35 + .2 * far);
    vec3 hill = mix(vec3(1.15, .8, .64), vec3(.38, .33, .42), (1. - .21 * far) * smoothstep(-.04, .16, p.y + .05));
    air = mix(air, hill, smoothstep(.004, -.004, p.y - top));
  }
  air += vec3(1.6, .85, .45) * exp(-length((p - vec2(.12, .13)) * vec2(1, 1.2)) * 7.);
  return way.z > 0. ? vec3(.7, .68, .7) : air;
}
